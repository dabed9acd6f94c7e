import { expect, it } from 'vitest'
import { built } from './build'

const error = { message: 'Unexpected "&&"', line: 31, column: 53 }

it.each([
  [{ success: false, lint_errors: [error] }, ['Unexpected "&&" at 31:53']],
  [{ success: false, build_error: 'No default export' }, ['Component build failed: No default export']],
  [{ success: false }, ['Component build failed: The cluster gave no reason.']],
  [null, ['Component build failed: The cluster gave no reason.']],
])('takes %j for a refusal, and says why', async (reply, lines) => {
  await expect(built(Promise.resolve(reply))).rejects.toMatchObject({ message: 'Errors Building', lines })
})
