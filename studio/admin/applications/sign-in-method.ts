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

/** What the cluster takes: also what was typed for another type before, and the scopes one by one. */
export const methodOf = ({ scopes = '', ...typed }: TypedMethod): object => ({
  ...typed,
  scopes: scopes.split(',').map((scope) => scope.trim()),
})
