export const wrapToken = (token: string): string => `{{${token}}}`

/** The placeholders that the cluster fills in an e-mail, each with its meaning. */
export const placeholderGroups: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  'Header & branding': {
    header_title: 'Entity display name, falling back to the cluster name.',
    cluster_name: 'Cluster name (e.g. Kelm).',
    entity_name: 'Entity display name, or empty when unknown.',
    entity_url: 'Entity primary hostname as plain text.',
    entity_url_block: 'Pre-built linked hostname line; empty when no hostname.',
    logo_block: 'Pre-built <img> logo, or empty when no logo is set.',
  },
  'Recipient & event copy': {
    greeting: 'Personalised greeting, e.g. "Hi Bob,".',
    intro_text: 'First line describing what happened (per event).',
    security_notice: 'What to do if it was not you (per event).',
  },
  'Request context': {
    ip_address: 'IP the action came from.',
    timestamp: 'When it happened, in the cluster timezone.',
    location_row: 'Pre-built "Location: …" row; empty when unknown.',
    device_row: 'Pre-built "Device: Browser on OS" row; empty when no UA.',
    map_block: 'Pre-built static map image of the location; empty when unavailable.',
  },
  'Call to action': {
    action_button: 'Pre-built button (e.g. "Reset password"); empty when no action applies.',
  },
}
