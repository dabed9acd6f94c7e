import { computed, shallowRef, type ComputedRef, type Ref } from 'vue'

/** The place for the card on which the host process asks the operator. The panel itself never answers. */
export interface Question {
  /** The height that the card takes, or 0. */
  readonly height: ComputedRef<number>
  /** A message box of the system asks: no card will come. */
  readonly isElsewhere: ComputedRef<boolean>
  /** The place is growing or shrinking, which scrolls the transcript without the operator. */
  readonly isMoving: () => boolean
  /** Offers the place anew, as for another conversation. */
  takeUp(): void
  readonly slot: Ref<HTMLElement | null>
}

export function createQuestion(): Question {
  return {
    height: computed(() => 0),
    isElsewhere: computed(() => false),
    isMoving: () => false,
    takeUp() {},
    slot: shallowRef(null),
  }
}
