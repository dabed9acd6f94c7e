// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import { createColumns } from './columns'

beforeEach(() => localStorage.clear())

test('columns hide and come back, but never the last one', () => {
  const columns = [{ name: 'a' }, { name: 'b', defaultHidden: true }, { name: 'c', alwaysVisible: true }, { name: 'd' }]
  const make = () => createColumns({ api: '', columns, select: true, removeApi: 'x/' }, 'list')
  const names = (state = make()) =>
    state
      .shown()
      .map(({ name }) => name)
      .join(' ')
  const state = make()
  expect(names(state)).toBe('checkbox a c d delete')
  for (const name of ['a', 'd', 'b']) state.toggleColumnVisibility(name)
  expect([names(state), names()]).toEqual(['checkbox b c d delete', 'checkbox b c d delete'])
  state.resetColumns()
  expect(names()).toBe('checkbox a c d delete')
  localStorage.setItem('dt-cols:list', '{broken')
  expect(names()).toBe('checkbox a c d delete')
})

test('the density is one for all lists', () => {
  createColumns({ api: '', columns: [] }, 'one').cycleDensity()
  expect(createColumns({ api: '', columns: [] }, 'two').density).toBe('comfortable')
})
