export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

/** What this runtime uses of the browser's DevTools protocol: each command's parameters and answer. */
export interface Commands {
  'Browser.close': [void]
  'Browser.getWindowForTarget': [
    { targetId: string },
    {
      windowId: number
      bounds: { left: number; top: number; width: number; height: number; windowState: WindowState }
    },
  ]
  'Browser.getVersion': [void, { product: string }]
  'Browser.setPermission': [{ permission: { name: string }; setting: 'granted'; origin: string }]
  'DOM.describeNode': [{ objectId: string }, { node: { frameId?: string } }]
  'DOM.getFileInfo': [{ objectId: string }, { path: string }]
  'Extensions.loadUnpacked': [{ path: string }]
  'Fetch.continueRequest': [{ requestId: string }]
  'Fetch.enable': [{ patterns: { urlPattern: string; resourceType?: 'Document' }[] }]
  'Fetch.failRequest': [{ requestId: string; errorReason: 'Aborted' | 'Failed' }]
  'Fetch.fulfillRequest': [{ requestId: string; responseCode: number; responseHeaders: Header[]; body: string }]
  'Input.dispatchKeyEvent': [
    {
      type: 'rawKeyDown'
      key: string
      code: string
      windowsVirtualKeyCode: number
      modifiers: number
      commands: string[]
    },
  ]
  'IO.close': [{ handle: string }]
  'Inspector.enable': [void]
  'Log.enable': [void]
  'Network.loadNetworkResource': [
    { url: string; options: { disableCache: boolean; includeCredentials: boolean } },
    { resource: { success: boolean; netErrorName?: string; stream?: string } },
  ]
  'Page.addScriptToEvaluateOnNewDocument': [{ source: string; worldName?: string; runImmediately: boolean }]
  'Page.bringToFront': [void]
  'Page.captureScreenshot': [{ format: 'png' }, { data: string }]
  'Page.close': [void]
  'Page.enable': [void]
  'Page.getLayoutMetrics': [void, { cssLayoutViewport: { clientWidth: number; clientHeight: number } }]
  'Page.handleJavaScriptDialog': [{ accept: boolean }]
  'Page.navigate': [{ url: string; frameId?: string }, { errorText?: string }]
  'Page.resetNavigationHistory': [void]
  'Runtime.addBinding': [{ name: string; executionContextName?: string }]
  'Runtime.discardConsoleEntries': [void]
  'Runtime.enable': [void]
  'Runtime.evaluate': [
    {
      expression: string
      uniqueContextId?: string
      awaitPromise: boolean
      returnByValue: boolean
      userGesture?: boolean
    },
    { result: RemoteObject; exceptionDetails?: Exception },
  ]
  'Runtime.releaseObjectGroup': [{ objectGroup: string }]
  'Runtime.runIfWaitingForDebugger': [void]
  'Target.openDevTools': [{ targetId: string }]
  'Target.setAutoAttach': [
    { autoAttach: boolean; waitForDebuggerOnStart: boolean; flatten: true; filter?: { type: string }[] },
  ]
}

/** The events of the protocol that this runtime hears. */
export interface Events {
  'Fetch.requestPaused': PausedRequest
  'Inspector.targetCrashed': void
  'Log.entryAdded': { entry: { level: string; text: string; url?: string; lineNumber?: number; args?: RemoteObject[] } }
  'Page.frameAttached': { frameId: string; parentFrameId: string }
  'Page.frameDetached': { frameId: string; reason: 'remove' | 'swap' }
  'Page.frameNavigated': {
    frame: { id: string; parentId?: string; url: string; urlFragment?: string; unreachableUrl?: string }
  }
  'Page.frameRequestedNavigation': { frameId: string; url: string }
  'Page.frameStartedNavigating': { frameId: string; url: string; navigationType: string }
  'Page.javascriptDialogOpening': PageDialog
  'Page.loadEventFired': void
  'Page.navigatedWithinDocument': { frameId: string; url: string }
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number }
  'Runtime.consoleAPICalled': {
    type: string
    args: RemoteObject[]
    stackTrace?: { callFrames: { url: string; lineNumber: number }[] }
  }
  'Runtime.exceptionThrown': { exceptionDetails: Exception }
  'Runtime.executionContextCreated': {
    context: {
      id: number
      uniqueId: string
      origin: string
      name: string
      auxData: { frameId: string; isDefault: boolean }
    }
  }
  'Runtime.executionContextDestroyed': { executionContextId: number }
  'Runtime.executionContextsCleared': void
  'Target.attachedToTarget': AttachedTarget
  'Target.detachedFromTarget': { sessionId: string }
}

export interface AttachedTarget {
  sessionId: string
  targetInfo: { targetId: string; type: string; url: string; openerFrameId?: string }
}
export interface PausedRequest {
  requestId: string
  request: { url: string }
  frameId: string
  resourceType: string
  /** Set when another server has redirected the browser here. */
  redirectedRequestId?: string
}
export interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  /** The frame that opened it. */
  frameId: string
}
export interface RemoteObject {
  value?: unknown
  description?: string
  objectId?: string
}
interface Exception {
  text: string
  exception?: { description?: string }
  url?: string
  lineNumber: number
}
interface Header {
  name: string
  value: string
}
