const STOPS = ':is(a[href], button, input, textarea, select, [tabindex]):not(:disabled)'

/** The elements to which the Tab key leads, in their order. `from` is one of them even if the key would pass it over. */
export const tabStops = (page: ParentNode, from?: Element): HTMLElement[] =>
  [...page.querySelectorAll<HTMLElement>(STOPS)].filter(
    // The browser passes over what isn't drawn, such as the buttons of rows without the pointer.
    (element) => element === from || (element.tabIndex >= 0 && element.checkVisibility()),
  )
