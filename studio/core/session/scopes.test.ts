import { expect, test } from 'vitest'
import { Scopes } from './scopes'

test.each([
  { required: 'node_settings.view', scope: ['node_settings_view'], allowed: true },
  { required: 'users.view', scope: ['users_*'], allowed: true },
  { required: 'users.view', scope: ['users_view_all'], allowed: false },
  { required: ['users_view', 'users_edit'], scope: ['users_view'], allowed: false },
  { required: 'users', scope: ['users', 'users_*'], allowed: false },
  { required: 'users', scope: ['*'], allowed: true },
  { required: 'users_view', extended_scope: ['users_view'], scope: [], allowed: true },
  { required: 'users_view', extended_scope: ['users_view'], allowed: false },
])('$required with $scope: $allowed', ({ required, allowed, ...user }) => {
  expect(Scopes.hasScope(required, user)).toBe(allowed)
})
