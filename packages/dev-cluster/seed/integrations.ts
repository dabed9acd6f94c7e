// What the cluster's home automation can connect to, and what it is connected to.

const field = (id: string, label: string, type = 'text', more: object = {}) => ({
  ...{ id, label, type, required: false },
  ...more,
})
const needed = { required: true }

export const CATALOG = [
  {
    ...{ type: 'zigbee', label: 'Zigbee radio', icon: 'nodes', auth: 'fields' },
    blurb: 'Sensors, buttons, plugs and lights over a radio of your own.',
    fields: [
      field('broker', 'MQTT broker', 'host', { ...needed, placeholder: 'localhost:1883' }),
      field('base_topic', 'Base topic', 'text', { placeholder: 'zigbee' }),
      field('username', 'Username'),
      field('password', 'Password', 'secret'),
    ],
  },
  {
    ...{ type: 'hue', label: 'Light bridge', icon: 'bulb', auth: 'fields' },
    blurb: 'Lights and switches behind a bridge in the same network.',
    fields: [
      field('host', 'Bridge address', 'host', { ...needed, placeholder: '192.0.2.10' }),
      field('app_key', 'Application key', 'secret', { ...needed, help: 'Press the button on the bridge first.' }),
    ],
  },
  {
    ...{ type: 'daikin_cloud', label: 'Air conditioners', icon: 'fan', auth: 'oauth' },
    blurb: 'Through the account at their maker; needs the internet.',
    fields: [
      field('client_id', 'Client ID', 'text', needed),
      field('client_secret', 'Client secret', 'secret', needed),
    ],
  },
]

/** "__set__" stands for a secret that the cluster keeps to itself. */
export const INTEGRATIONS = [
  {
    ...{ id: 'zigbee-1', type: 'zigbee', name: 'Warehouse radio', status: 'connected', detail: '', device_count: 9 },
    ...{ managed_by: 'config', config: { broker: 'localhost:1883', password: '__set__' } },
  },
  {
    ...{ id: 'hue-1', type: 'hue', name: 'Office lights', status: 'connected', detail: '', device_count: 4 },
    ...{ managed_by: 'ui', config: { host: '192.0.2.10', app_key: '__set__' } },
  },
  {
    ...{ id: 'daikin-1', type: 'daikin_cloud', name: 'Office climate', status: 'unauthorized', device_count: 1 },
    ...{
      managed_by: 'ui',
      detail: 'Waiting for the sign-in',
      config: { client_id: 'halden', client_secret: '__set__' },
    },
  },
]
