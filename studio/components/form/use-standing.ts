import { useEvent } from '#core/events/eventhub'
import { shallowRef, watch, type Ref } from 'vue'
import { isOfEndedSession, type Refusal } from './refusal'

/** Does a refusal still tell the operator something? That the session has ended is over with the next sign-in. */
export function useStanding(refusal: () => Refusal): Readonly<Ref<boolean>> {
  const isStanding = shallowRef(true)
  watch(refusal, () => (isStanding.value = true))
  useEvent('user', () => (isStanding.value = !isOfEndedSession(refusal())))
  return isStanding
}
