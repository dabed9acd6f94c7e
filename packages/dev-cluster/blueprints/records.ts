// Records of the blueprint editor as the cluster keeps them. Unknown fields are carried along everywhere.

/** One end of a wire; without `action_guid` a constant typed into the pin, or the mark of a wire being dragged. */
export interface PinEntry {
  action_guid?: string
  type?: string
  in_id?: string
  out_id?: string
  value?: unknown
  dragging?: boolean
  [more: string]: unknown
}

export interface BlockFields {
  type?: string
  active?: boolean
  /** [top, left] */
  position?: [number, number]
  in_pins?: PinEntry[]
  out_pins?: PinEntry[]
  [setting: string]: unknown
}

/** The whole working copy of a block that somebody changed and has not saved. */
export interface Draft extends BlockFields {
  /** The name of its author. An agent writes " - AI" behind its user's name. */
  modified_user?: string
  is_created?: boolean
  is_removed?: boolean
}

/** The saved fields, and the draft beside them. A removed block keeps nothing but its blueprint. */
export interface Block extends BlockFields {
  blueprint_guid: string
  blueprint_title?: string
  unsaved?: Draft
}

export interface Pin {
  id: string
  type: string
  /** The label. */
  state?: string
  required?: boolean
  optional?: boolean
  [more: string]: unknown
}

export interface BlockType {
  type: string
  group: string
  name: string
  text: string
  in_pins: Pin[]
  out_pins: Pin[]
  deprecated?: boolean
  /** This name is an old one of that type: blocks that carry it still draw, but are no longer written. */
  alias_of?: string
  [setting: string]: unknown
}

export interface Tag {
  name: string
  color: string
}

export interface Blueprint {
  title: string
  namespace?: string
  short_id: string
  active: boolean
  is_public?: boolean
  tags: unknown[]
  info?: { urls: string[]; fields: string[]; events: string[]; storages: string[] }
  created_by?: unknown
  user_contribution?: { firstname?: string; percentage: number }[]
  last_deploy?: number
  in_trash?: boolean
  [more: string]: unknown
}
