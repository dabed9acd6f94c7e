import { capitalized } from '../../model/head-shape'
import type { ActionTypeDefinition } from '../../model/records'

/** The name of a block type, for places where no block of it is drawn. */
export const typeTitle = (type: string, { group, text, name }: ActionTypeDefinition = {}): string =>
  capitalized(group && text ? `${group}: ${capitalized(text)}` : String(name || text || type.replaceAll('_', ' ')))
