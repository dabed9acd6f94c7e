export function removeSplash(): void {
  document.getElementById('splash')?.remove()
  document.documentElement.classList.remove('is-starting')
}

/** Takes the start page's splash away; within its grace time it is still invisible and just goes. */
export function dismissSplash(): void {
  const splash = document.getElementById('splash')
  if (!splash || splash.dataset.dismissing) return
  splash.dataset.dismissing = 'true'
  const { opacity } = getComputedStyle(splash)
  if (opacity === '0') return removeSplash()
  splash.classList.add('fading-out')
  // The splash fades from its current opacity, as it may still be on its way in.
  splash.animate({ opacity: [opacity, '0'] }, { duration: 350, easing: 'ease-out', fill: 'forwards' })
  setTimeout(removeSplash, 400)
}
