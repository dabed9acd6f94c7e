import DOMPurify from 'dompurify'

/**
 * A toast may carry text of a cluster or of another user, and the page around it reaches the saved sessions. So
 * whatever its sender did, only text-level markup without attributes is ever drawn.
 */
export function toastMarkup(body: string): string {
  return DOMPurify.sanitize(body, {
    ALLOWED_TAGS: [
      'b',
      'strong',
      'i',
      'em',
      'u',
      's',
      'small',
      'code',
      'kbd',
      'br',
      'p',
      'div',
      'span',
      'ul',
      'ol',
      'li',
    ],
    ALLOWED_ATTR: [],
    ALLOW_ARIA_ATTR: false,
    ALLOW_DATA_ATTR: false,
  })
}
