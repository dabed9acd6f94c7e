// What the cluster's home automation can connect to, and what it is connected to.

const field = (id: string, label: string, type = 'text', more: object = {}) => ({
  id,
  label,
  type,
  required: false,
  ...more,
})
const needed = { required: true }

export const CATALOG = [
  {
    type: 'unifi',
    label: 'UniFi Protect & Access',
    icon: 'fa-shield-halved',
    auth: 'fields',
    blurb: 'Doors, cameras, sensors and floodlights from a local UniFi console.',
    sections: [
      {
        id: 'api',
        label: 'API keys',
        blurb: 'Reads Protect and Access: cameras, doors, sensors, lights and chimes.',
      },
      {
        id: 'local',
        label: 'Local console account',
        blurb:
          'Leaving this empty is a normal setup, not an unfinished one. An API key only reads Protect; a console account also surfaces fobs, sirens, speakers, bridges and link stations, and turns the air-quality puck from a device that measures nothing into one reporting CO2, AQI, PM2.5, temperature and humidity.',
      },
    ],
    fields: [
      field('host', 'Console address', 'host', {
        ...needed,
        placeholder: '192.168.1.2',
        help: 'Give the console a DHCP reservation first. This address has to stay put.',
      }),
      field('protect_key', 'Protect API key', 'secret', {
        section: 'api',
        help: 'Protect app, Settings, Control Plane, Integrations.',
      }),
      field('access_key', 'Access API token', 'secret', {
        section: 'api',
        help: 'Access app, Security, Advanced, API. Not the same key as Protect.',
      }),
      field('username', 'Username', 'text', {
        section: 'local',
        help: 'Must be a local-only admin with cloud access disabled. A cloud-linked account would hand this node your UniFi account rather than just the console.',
      }),
      field('password', 'Password', 'secret', { section: 'local' }),
    ],
  },
  {
    type: 'zigbee',
    label: 'Zigbee (Zigbee2MQTT)',
    icon: 'fa-circle-nodes',
    auth: 'fields',
    blurb: 'Sensors, buttons, plugs and lights over a local Zigbee radio.',
    fields: [
      field('broker', 'MQTT broker', 'host', { ...needed, placeholder: 'localhost:1883' }),
      field('base_topic', 'Base topic', 'text', { placeholder: 'zigbee2mqtt' }),
      field('username', 'Username'),
      field('password', 'Password', 'secret'),
    ],
  },
  {
    type: 'hue',
    label: 'Philips Hue bridge',
    icon: 'fa-lightbulb',
    auth: 'fields',
    blurb: 'Lights and accessories from a Hue bridge on the LAN.',
    fields: [
      field('host', 'Bridge address', 'host', { ...needed, placeholder: '192.168.1.3' }),
      field('app_key', 'Application key', 'secret', {
        ...needed,
        help: 'Press the link button on the bridge, then generate a key in the Hue developer portal.',
      }),
    ],
  },
  {
    type: 'daikin_cloud',
    label: 'Daikin (Onecta cloud)',
    icon: 'fa-fan',
    auth: 'oauth',
    blurb: 'Air conditioners through your Daikin account. Needs the internet to be up.',
    fields: [
      field('client_id', 'Client ID', 'text', {
        ...needed,
        help: 'From the Daikin developer portal, for the app you registered.',
      }),
      field('client_secret', 'Client secret', 'secret', needed),
    ],
  },
  {
    type: 'matter',
    label: 'Matter / Thread',
    auth: 'fields',
    blurb: 'Plugs, locks and sensors behind a Thread border router.',
    fields: [
      field('host', 'Border router', 'host', { ...needed, placeholder: '192.168.1.4' }),
      field('port', 'Port', 'number', { placeholder: '5580' }),
      field('channel', 'Radio channel', 'select', { options: ['11', '15', '20', '25'] }),
      field('with_wifi', 'Wi-Fi devices', 'bool', { help: 'Also take devices that reach the network by Wi-Fi' }),
    ],
  },
]

/** "__set__" stands for a secret that the cluster keeps to itself. */
export const INTEGRATIONS = [
  {
    id: 'zigbee-1',
    type: 'zigbee',
    name: 'Warehouse radio',
    status: 'connected',
    detail: '',
    device_count: 9,
    managed_by: 'config',
    config: { broker: 'localhost:1883', password: '__set__' },
  },
  {
    id: 'hue-1',
    type: 'hue',
    name: 'Hall lights',
    status: 'connected',
    detail: '',
    device_count: 4,
    managed_by: 'ui',
    config: { host: '192.168.1.3', app_key: '__set__' },
  },
  {
    id: 'unifi-1',
    type: 'unifi',
    name: 'Yard cameras',
    status: 'disabled',
    detail: '',
    device_count: 0,
    managed_by: 'ui',
    config: { host: '192.168.1.2', protect_key: '__set__' },
  },
  {
    id: 'daikin-1',
    type: 'daikin_cloud',
    name: 'Hall climate',
    status: 'unauthorized',
    device_count: 1,
    managed_by: 'ui',
    detail: 'Waiting for the sign-in',
    config: { client_id: 'halden', client_secret: '__set__' },
  },
]
