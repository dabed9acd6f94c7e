// The records that the cluster stores and the editor passes around. A record is a value: nothing writes into one, an
// edit makes a new one. So the journal has a true before and after, and an unchanged record means an unchanged drawing.

export type Side = 'in' | 'out'

/** [top, left], in canvas pixels. */
export type Position = readonly [top: number, left: number]

export interface RecordMeta {
  readonly guid: string
  readonly entity?: number
  /** Unix time in seconds. */
  readonly created?: number
  readonly updated?: number
  /** Non-zero if the record was removed on the cluster. */
  readonly removed?: number
  readonly update_hash?: string
}

/**
 * An entry of a block's `in_pins` or `out_pins`. With an `action_guid` it is a wire, with `dragging` the mark of a wire
 * that is being dragged from that pin, otherwise with its own `value` (null included) a constant.
 */
export interface PinEntry {
  readonly in_id?: string
  readonly out_id?: string
  readonly action_guid?: string
  readonly type?: string
  readonly type_subtype?: string
  readonly skip_custom_pins?: number
  readonly dragging?: true
  readonly value?: unknown
  readonly [field: string]: unknown
}

/** One wire. It stands on both of its blocks: in `out_pins` of the source and in `in_pins` of the target. */
export interface WireEntry extends PinEntry {
  readonly action_guid: string
  readonly type: string
  readonly out_id: string
  readonly in_id: string
}

/** One pin of a block type, or of a block's own pin lists. */
export interface PinDef {
  readonly id: string
  readonly type: string
  readonly type_subtype?: string
  /** The pin's label. */
  readonly state?: string
  /** A help text, which may hold markup. */
  readonly info?: string
  readonly required?: boolean
  readonly optional?: boolean
  readonly deprecated?: boolean
  readonly deprecated_from_version?: number
  readonly hide_when_filled?: string | readonly string[]
  readonly hide_unused?: boolean
  readonly show_when_filled?: string
  readonly use_on_selected_type?: string
  readonly take_over_incoming_state?: boolean
  /** The next two are for the function that is called through this pin. */
  readonly custom_in_pins?: readonly PinDef[]
  readonly custom_function_required_pins?: readonly PinDef[]
  readonly is_field?: true
  readonly [field: string]: unknown
}

/** One chosen field of a block. */
export interface FieldRef {
  readonly field: string
  readonly type: string
  readonly type_subtype?: string
  /** The guid of the cluster's field, or "CUSTOM" and the name for a field that the cluster doesn't know. */
  readonly guid?: string
  readonly state?: string
  readonly [field: string]: unknown
}

/** The function, state function or modal that a block calls. */
export interface FunctionRef {
  readonly _meta?: RecordMeta
  readonly event?: string
  readonly is_public?: boolean
  readonly blueprint_guid?: string
  readonly function_return_pins?: readonly PinDef[]
  readonly custom_out_pins?: readonly PinDef[]
  readonly unsaved?: { readonly event?: string; readonly blueprint_guid?: string }
  readonly [field: string]: unknown
}

/** A place in a UI component that shows content, and how often it is there. */
export interface ContentPin {
  /** The name of the place. */
  readonly content?: string
  readonly type?: string
  /** The label of the place. */
  readonly state?: string
  readonly extended_pins?: number
  readonly duplicate_count?: number
  readonly [field: string]: unknown
}

/** An attribute or a style of one element of a UI component. */
export interface ComponentAttribute {
  /** The name of the element. Without one it is the main element. */
  readonly element?: string
  readonly key?: string
  /** The name of the attribute in markup, if it differs from `key`. */
  readonly attribute?: string
  /** Whether the value comes through a pin. */
  readonly exposed?: boolean
  /** Whether somebody added the entry, so that the component's definition lacks it. */
  readonly custom?: boolean
  /** "stringified" if the value is written as JSON. */
  readonly type?: string
  readonly value?: unknown
  readonly [field: string]: unknown
}

/** One block as the editor holds it: its working copy with the `_meta` of its stored record. */
export interface ActionRecord {
  readonly _meta: RecordMeta
  readonly type: string
  readonly blueprint_guid?: string
  readonly active?: boolean
  readonly position?: Position
  readonly width?: number
  readonly height?: number
  readonly in_pins: readonly PinEntry[]
  readonly out_pins: readonly PinEntry[]
  readonly custom_pins?: readonly PinDef[]
  readonly custom_in_pins?: readonly PinDef[]
  readonly custom_out_pins?: readonly PinDef[]
  readonly pre_custom_out_pins?: readonly PinDef[]
  readonly custom_function_required_pins?: readonly PinDef[]
  /** The type of the component from which the block is built. */
  readonly sub_type?: string
  readonly attributes?: readonly ComponentAttribute[]
  readonly styling?: readonly ComponentAttribute[]
  readonly content_pins?: readonly ContentPin[]
  readonly html?: string
  readonly extended_pins?: number
  readonly out_extended_pins?: number
  readonly options?: readonly string[]
  readonly function?: FunctionRef
  readonly modal?: FunctionRef
  readonly selected_functions?: readonly (FunctionRef | null)[]
  readonly bp_fields?: readonly FieldRef[]
  readonly bp_field?: string
  readonly bp_field_type?: string
  readonly bp_field_type_subtype?: string
  readonly storages?: readonly string[]
  readonly outlet?: string
  readonly event?: string
  readonly value?: unknown
  readonly label?: string
  readonly is_public?: boolean
  /** The author of the block's unsaved changes. Missing if it has none. */
  readonly modified_user?: string
  readonly is_created?: boolean
  readonly is_removed?: boolean
  readonly [field: string]: unknown
}

/** A content that a UI component can show. */
export interface ComponentContent {
  readonly content: string
  readonly type?: string
  readonly state?: string
  /** The element that shows the content. */
  readonly element?: string
  readonly [field: string]: unknown
}

/** A block type as the cluster describes it; the settings that a block offers follow from its flags. */
export interface ActionTypeDefinition {
  readonly type?: string
  readonly _meta?: Partial<RecordMeta>
  readonly text?: string
  readonly group?: string
  readonly base_group?: string
  readonly deprecated?: boolean
  readonly in_pins?: readonly PinDef[]
  readonly out_pins?: readonly PinDef[]
  readonly custom_function_required_pins?: readonly PinDef[]
  readonly create_more_pins?: string
  readonly create_more_pins_take_over_incoming_state?: boolean
  readonly add_elseif_pins?: boolean
  readonly duplicate_bpfields?: boolean
  readonly field_selector?: boolean
  readonly field_selector_type?: Side | 'both'
  readonly field_selector_type_top?: boolean
  readonly field_selector_type_take_over_incoming_state?: boolean
  readonly field_selector_type_pin_type?: string
  readonly field_selector_type_pin_required?: boolean
  readonly field_selector_type_pin_custom_function_required_pins?: readonly PinDef[]
  readonly field_allow_multiple?: boolean
  /** The types of fields that can be chosen. */
  readonly field_forced_type?: readonly string[]
  /** The types from which that of a field or pin is chosen. */
  readonly available_types?: readonly string[]
  readonly field_render_in_pins_per_field?: readonly PinDef[]
  readonly choose_functions_max?: number
  readonly require_storage_selector?: boolean
  readonly require_field_selector?: boolean
  /** For a UI component: its markup, and what can be set in it. */
  readonly html?: string
  readonly contents?: readonly ComponentContent[]
  readonly attributes?: readonly ComponentAttribute[]
  readonly styling?: readonly ComponentAttribute[]
  readonly [field: string]: unknown
}

export interface BlueprintRecord {
  readonly _meta: RecordMeta
  readonly title?: string
  readonly name?: string
  readonly namespace?: string
  readonly short_id?: string
  readonly active?: boolean
  readonly tags: readonly { readonly name?: string; readonly color?: string }[]
  readonly [field: string]: unknown
}

/** One end of a wire that is being made. */
export interface PinEnd {
  readonly action: ActionRecord
  readonly pin: PinDef
  readonly method: Side
  readonly type?: string
  readonly index?: number
}

/** One drawn wire. */
export interface LineRecord {
  readonly from_action: string
  readonly to_action: string
  readonly from_id: string
  readonly to_id: string
  readonly type: string
  /** The entry of the source block for this wire. */
  readonly pin: WireEntry
}

/** The middle of the canvas, on both axes. */
export const CENTER_POINT = 50_000
