import { pinsIn, typesIn, type Extras } from './notation'

const content = (name: string, type: string, element = 'main') => ({ content: name, state: name, type, element })
const main = (tag: string, inner = '') => `<${tag} bp-element="main">${inner}</${tag}>`
const ofRow = { custom_function_required_pins: pinsIn('row:object') }
const ROW_FUNCTIONS = { rowrender: ofRow, 'export-rowrender': ofRow }

const entry = (key: string, type: string, more: object = {}) => ({ element: 'main', key, name: key, type, ...more })
const options = (...pairs: string[]) =>
  pairs.map((pair) => pair.split(' ')).map(([name = '', value = '']) => ({ name, value }))

const inputs = (...kinds: string[]): Extras =>
  Object.fromEntries(
    kinds.map((kind) => [
      `component_input_${kind}`,
      {
        html: `<input type="${kind}" bp-element="main" bp-inputevent="change">`,
        attributes: [entry('value', 'date'), entry('name', 'text'), entry('required', 'checkbox', { value: false })],
      },
    ]),
  )

/** Markup with the marks by which the page renderer finds elements, events and places for content. */
const EXTRAS: Extras = {
  component_text: {
    html: main('p'),
    contents: [content('content', 'value')],
    attributes: [entry('title', 'text')],
    styling: [
      entry('font-weight', 'datalist', { options: options('Normal normal', 'Bold 700', 'Light 300') }),
      entry('color', 'color', { info: 'Color of the text' }),
    ],
  },
  component_number: { html: main('span'), contents: [content('content', 'number')] },
  component_date: { html: main('time'), contents: [content('content', 'date')] },
  component_translate_key: { html: '<span bp-element="main" bp-translate="value"></span>' },
  component_paragraph_translation: { html: '<p bp-element="main" bp-translate="value"></p>' },
  component_button: {
    html: '<button type="button" bp-element="main" bp-clickevent="click"></button>',
    contents: [content('label', 'value')],
    attributes: [
      entry('disabled', 'checkbox', { value: false }),
      entry('class', 'datalist', { name: 'Look', options: options('Plain btn', 'Green btn-success'), value: 'btn' }),
    ],
  },
  component_img_asset: {
    html: '<img bp-element="main" alt="">',
    attributes: [entry('alt', 'text', { value: '' }), entry('width', 'number')],
  },
  ...inputs('date', 'datetime-local', 'month', 'time', 'week'),
  component_input_array: { html: main('fieldset'), attributes: [entry('name', 'text')] },
  component_input_fields: { html: main('fieldset'), attributes: [entry('name', 'text')] },
  component_table_row: {
    html: main('tr', '<td bp-element="cell"></td>'),
    contents: [content('cell', 'value', 'cell')],
    required_parent_elements: ['component_datatable', 'component_table_fields', 'uicomponent_rowrender_return'],
  },
  component_select: {
    html: '<select bp-element="main" bp-inputevent="change"></select>',
    contents: [content('options', 'array')],
  },
  component_searchbar: {
    html: '<input type="search" bp-element="main" bp-inputevent="search">',
    attributes: [
      entry('placeholder', 'text', { value: 'Search' }),
      entry('autocomplete', 'text', { value: 'off', exposable: false }),
    ],
  },
  component_bootstrap_grid_row_with_columns: {
    html: main('div', '<div class="col" bp-element="column"></div>'),
    contents: [content('column', 'uicomponent', 'column')],
  },
  component_datatable: { html: main('table', '<tbody bp-element="rows"></tbody>'), pins: ROW_FUNCTIONS },
  component_table_fields: { html: main('table', '<tbody bp-element="rows"></tbody>'), pins: ROW_FUNCTIONS },
  component_custom_order_card: {
    html: main(
      'article',
      '<h3>{{ bp-value-number }}</h3><a bp-element="more" bp-generalevent="open">More</a>' +
        '<div bp-element="body" bp-expose-class="true"></div>',
    ),
    contents: [content('body', 'uicomponent', 'body')],
  },
  uicomponent_foreach: {
    pins: { execute_function: { custom_function_required_pins: pinsIn('item:object, index:number') } },
  },
  state_custom_order_card: { component_name: 'OrderCard' },
}

/** Pages, what they are made of, and what happens on them. */
export const COMPONENT_TYPES = typesIn(
  `
[page]
state_page | UI page | -> flow, connection:httpconnection | choose_scopes | A page that is built in the browser.
web_page | web page | -> flow, connection:httpconnection | choose_scopes | A page that the cluster renders.
uicomponent_page | UI component page | -> flow, connection:httpconnection | choose_scopes
state_flow_modal | modal | -> flow || A dialog that other pages open by its name.
state_render_page | show page | flow, connection:httpconnection!, state -> flow
web_render | render page | flow, connection:httpconnection!, object? -> flow
web_template | part of a page | object? -> value || Markup with places for values.
web_foreach | part for each entry | array! -> value
web_action | page action | -> flow, connection:httpconnection

[state]
state_text | shown text | value -> state
state_form_fields | form | -> state, object | field_selector, field_allow_multiple, field_selector_type=in
state_open_modal | open modal | flow, object? -> flow | choose_modal
state_translate_key | translated text | -> state | requires_translation
state_run_function | start state function | flow -> flow | choose_state_function
state_code_editor | code | -> state
state_custom_order_card | order card | object -> state
state_react_order_overview | order overview | title:value?, orders:array? -> state
iteratestate_component | React component | object -> state | require_custom_component_selector

[component]
component_text | text | -> uicomponent || A line or a paragraph.
component_number | number | -> uicomponent
component_date | date | -> uicomponent
component_translate_key | translated text | -> uicomponent | requires_translation
component_paragraph_translation | translated paragraph | -> uicomponent | requires_translation
component_button | button | -> uicomponent
component_img_asset | image | -> uicomponent
component_table_row | table row | -> uicomponent
component_select | choice | -> uicomponent
component_searchbar | search field | -> uicomponent
component_input_date | date field | -> uicomponent
component_input_datetime-local | date and time field | -> uicomponent
component_input_month | month field | -> uicomponent
component_input_time | time field | -> uicomponent
component_input_week | week field | -> uicomponent
component_input_array | list field | -> uicomponent | field_selector, field_allow_multiple
component_input_fields | fields to fill in | -> uicomponent | field_selector, field_allow_multiple
component_bootstrap_grid_row_with_columns | row of columns | -> uicomponent
component_datatable | data table | array!, rowrender:inpinfunction, export-rowrender:inpinfunction?,
+ co-fields-columns:fielddefinitions -> uicomponent
component_table_fields | table of fields | array!, rowrender:inpinfunction, fielddefinitions -> uicomponent
component_custom_order_card | order card | object -> uicomponent

[UI]
uicomponent_render_page | show components | flow, connection:httpconnection!, uicomponent -> flow
uicomponent_foreach | for each | flow, array! -> flow, uicomponent, execute_function
uicomponent_foreach_return | return component | flow, uicomponent
uicomponent_rowrender_return | return row | flow | field_allow_multiple
uicomponent_export_return | return export row | flow | field_allow_multiple, field_selector_type=in
uicomponent_modal | modal | flow, uicomponent, uniqueid:value? -> flow
uicomponent_notification | notification | flow, value! -> flow
uicomponent_refresh | refresh | flow -> flow | requires_outlet
uicomponent_switch | component by case | value! -> uicomponent
uicomponent_element_event | event of an element | -> flow, object
uicomponent_datatable_filter_activate | filter table | flow, value -> flow | type_selector
datatablefilter_basic | filter | -> datatablefilter | field_selector
datatablefilter_searchbar | search filter | -> datatablefilter
datatablefilter_select | choice filter | array -> datatablefilter
uiclass_custom | class | -> uiclass
uiclass_fontawesome | icon class | -> uiclass | requires_class
uistyle_custom | style | -> uistyle
clickevent_bind_keys | keys | inpinfunction -> clickevent
inputevent_run_function | function on input | inpinfunction -> inputevent
generalevent_page_link | link to page | -> generalevent | require_page_selector
inpinfunction_redirect_page | go to page | -> inpinfunction | require_page_selector
inpinfunction_select_modal | select modal | -> inpinfunction | choose_modal
function_execute_state_modal | show modal | flow, object? -> flow | choose_modal
generalevent_api_link | link to endpoint | -> generalevent | require_api_selector
`,
  EXTRAS,
)
