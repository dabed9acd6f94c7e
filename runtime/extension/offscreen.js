// A worker has no document to copy from, so this hidden page does it.
chrome.runtime.onMessage.addListener(({ copy }, _sender, answer) => {
  const field = document.querySelector('textarea')
  field.value = copy
  field.select()
  answer(document.execCommand('copy'))
})
