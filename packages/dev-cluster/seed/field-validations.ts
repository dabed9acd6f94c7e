import type { Cluster } from '../cluster'
import { fieldValidationsOf, type FieldValidation } from '../resources/field-validations'
import { DAY } from '../store'

const VALIDATIONS: readonly FieldValidation[] = [
  { key: 'email', type: 'text', required: true, pattern: '[^@\\s]+@[^@\\s]+', maxlength: 120 },
  { key: 'postcode', type: 'text', pattern: '[1-9]\\d{3} ?[A-Z]{2}' },
  { key: 'phone', type: 'text', pattern: '\\+?[\\d ]+', minlength: 10 },
  { key: 'quantity', type: 'number', required: true, min: 1, max: 500, step: 1 },
  { key: 'discount', type: 'number', min: 0, max: 100 },
]

export function seedFieldValidations({ store }: Cluster): void {
  for (const validation of VALIDATIONS) fieldValidationsOf(store).seed(validation, { created: store.ago(120 * DAY) })
}
