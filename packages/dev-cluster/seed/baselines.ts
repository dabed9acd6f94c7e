/** How long blocks usually run, in milliseconds. Types that ran fewer than 20 times tell little. */
const USUAL: Record<string, [samples: number, mean: number, spread: number]> = {
  carrierconnection_create_label: [14, 0.11, 0.24],
  condition_equals: [1_204, 0.01, 0.01],
  condition_higher: [8_230, 0.01, 0.04],
  date_format: [19, 0.73, 0.21],
  elseif: [25_100, 0.01, 0.02],
  file_from_template: [212, 0.01, 0.01],
  function_create_document: [9_310, 0.03, 0.01],
  function_custom_execute: [4_080, 0.32, 0.79],
  function_email: [3_377, 0.01, 0.02],
  function_foreach: [640, 0.74, 0.2],
  function_http_request: [2_705, 0.02, 0.02],
  function_log: [34_020, 0.01, 0.01],
  function_reduce: [96, 2.1, 1.4],
  function_return: [12_950, 0.01, 0.02],
  function_search: [1_440, 1.27, 0.37],
  function_search_documents: [14_030, 1.51, 1.63],
  function_update_document: [20_100, 0.02, 0.02],
  httpconnection_respond: [9_020, 0.01, 0.01],
  number_from_value: [1_020, 0.08, 0.03],
  object_field_getter_multiple: [51_300, 0.01, 0.01],
  object_new_fields: [35_200, 0.01, 0.01],
  value_join: [27_600, 0.01, 0.02],
  zebraconnection_print_label: [3, 0.01, 0.01],
}

export const BASELINES = Object.fromEntries(
  Object.entries(USUAL).map(([type, [samples, avg_ms, stddev_ms]]) => [type, { samples, avg_ms, stddev_ms }]),
)
