/** Takes the start page's splash away; within its grace time it is still invisible and just goes. */
export function dismissSplash(): void {
  const splash = document.getElementById('splash')
  if (!splash || splash.dataset.dismissing) return
  splash.dataset.dismissing = 'true'
  if (getComputedStyle(splash).opacity === '0') return splash.remove()
  splash.classList.add('fading-out')
  setTimeout(() => splash.remove(), 400)
}
