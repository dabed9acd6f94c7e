import { onBeforeUnmount, onMounted, type Ref } from 'vue'

/** Takes the keyboard into a dialog for as long as it stands, and gives it back. */
export function useDialogFocus(dialog: Readonly<Ref<HTMLElement | null>>): void {
  const opener = document.activeElement
  onMounted(() => dialog.value?.focus())
  onBeforeUnmount(() => {
    if (opener instanceof HTMLElement) opener.focus()
  })
}
