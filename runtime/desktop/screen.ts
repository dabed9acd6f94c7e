const { platform, env } = process

/** Whether there is a screen. Without one nothing is shown, and the browser runs headless. */
export const hasScreen = (): boolean => platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
