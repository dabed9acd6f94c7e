/** The form as it was typed. */
export interface TypedMethod {
  type?: string
  host?: string
  client_id?: string
  client_secret?: string
  team_id?: string
  scopes?: string
  oauth_scopes?: string
}

/** The method as the cluster takes it, with the scopes one by one. Values that were typed for another type go along. */
export const methodOf = ({ scopes = '', ...typed }: TypedMethod): object => ({
  ...typed,
  scopes: scopes.split(',').map((scope) => scope.trim()),
})
