export const DEFAULT_SOURCE = `const { useGlobalState, translate } = KELM
const { useState, Suspense, useEffect } = React

export default function CustomComponent({ children, uiattributes, uiclass, uistyle }) {
  return (
    <div {...uiattributes} className={uiclass} style={uistyle}>
      {children}
    </div>
  )
}
`
