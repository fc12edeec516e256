import { createContext, use } from 'react'

/**
 * On a phone a whole pull request scrolls as one page, and this is what scrolls: null until it is there. Elsewhere each
 * tab scrolls by itself, and there is none.
 */
const FlowRootContext = createContext<HTMLElement | null | undefined>(undefined)

export const PrFlowRootProvider = FlowRootContext

export const usePrFlowRoot = (): HTMLElement | null | undefined => use(FlowRootContext)
