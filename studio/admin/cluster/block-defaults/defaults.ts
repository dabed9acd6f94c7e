// The values that blocks use if an optional pin is left open: system settings of fixed names. Labels may hold `code`.

export interface BlockDefault {
  key: string
  label: string
  control?: 'switch' | 'secret'
  /** Texts to choose from; any other can be typed. */
  suggestions?: readonly string[]
}

const DATES = ['YYYY/MM/DD HH:mm:ss', 'YYYY/MM/DD']
const ZONES = ['Europe/Amsterdam', 'America/Los_Angeles', 'America/New_York', 'Asia/Tokyo', 'Australia/Sydney']

const turn = (key: string, label: string): BlockDefault => ({ key, label, control: 'switch' })
const text = (key: string, label: string, suggestions?: readonly string[]): BlockDefault => ({
  key,
  label,
  suggestions,
})

export const DEFAULT_LANGUAGE = 'language_default'
export const LANGUAGE = 'Language'

export const SECTIONS: readonly { title: string; rows: readonly BlockDefault[] }[] = [
  {
    title: LANGUAGE,
    rows: [
      text(DEFAULT_LANGUAGE, 'Default language'),
      turn('language_browser_enabled', 'Use browser language (header in incoming requests)'),
      turn('language_user_enabled', 'Enable the use of the `language` key in the user'),
      turn('language_query_enabled', 'If enabled: Will be set by adding `?language` to the url'),
      turn('language_default_fallback', 'Use default language as fallback for translations'),
    ],
  },
  {
    title: 'Timezone',
    rows: [
      text('timezone', 'Timezone', ZONES),
      text('date_default_format', 'Default Date Format', DATES),
      text('input_datetime_format', 'Datetime input format'),
      text('input_date_format', 'Date input format', DATES),
    ],
  },
  {
    title: 'Email',
    rows: [
      text('email_default_from', 'Default from email'),
      { key: 'postmark_token', label: 'Postmark token', control: 'secret' },
    ],
  },
  { title: 'Messagebird', rows: [text('messagebird_originator', 'Originator (from name)')] },
  {
    title: 'Number format',
    rows: [
      text('decimal_seperator', 'Decimal seperator'),
      text('thousand_seperator', 'Thousand seperator'),
      text('default_divide_by', 'Divide by'),
    ],
  },
  {
    title: 'Datatable',
    rows: [turn('datatable_reload_button', 'Reload button'), turn('datatable_infinite_scroll', 'Infinite scroll')],
  },
]

const ROWS = SECTIONS.flatMap(({ rows }) => rows)
export const KEYS: readonly string[] = ROWS.map(({ key }) => key).toSorted()
export const isSecret = (key: string): boolean => ROWS.some((row) => row.key === key && row.control === 'secret')
