export interface ComponentPin {
  id: string
  name: string
  type: string
}

export type PinTone = 'green' | 'light-blue' | 'orange' | 'blue' | 'yellow'

/** The types of a component's pins, in the order of the choice. */
export const PIN_TYPES: Readonly<Record<string, { label: string; tone: PinTone }>> = {
  value: { label: 'value', tone: 'green' },
  number: { label: 'number', tone: 'light-blue' },
  date: { label: 'date', tone: 'light-blue' },
  object: { label: 'object', tone: 'orange' },
  array: { label: 'array', tone: 'orange' },
  condition: { label: 'Condition', tone: 'blue' },
  uiclass: { label: 'UI Class', tone: 'yellow' },
  uistyle: { label: 'UI Style', tone: 'yellow' },
  uiattributes: { label: 'UI Attributes', tone: 'yellow' },
  state: { label: 'state / react component', tone: 'green' },
  inpinfunction: { label: 'Executable Function', tone: 'blue' },
}

export const toneOf = (type: string): PinTone => (Object.hasOwn(PIN_TYPES, type) ? PIN_TYPES[type]!.tone : 'blue')

/** Makes the id of a pin, by which blocks and the component's code name it. */
export const cleanId = (typed: string): string => typed.replace(/[^\w-]/g, '').toLowerCase()
