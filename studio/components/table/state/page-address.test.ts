import { expect, test } from 'vitest'
import { readAddress } from './page-address'

test.each([
  ['', { text: '', limit: 100 }],
  ['?limit=20&search=%20a%26b%20%2B%23%20', { text: 'a&b +#', limit: 20 }],
  ['?limit=many', { text: '', limit: 50 }],
  ['?limit=0', { text: '', limit: 50 }],
])('reads the address %s', (address, expected) => expect(readAddress(address)).toEqual(expected))
