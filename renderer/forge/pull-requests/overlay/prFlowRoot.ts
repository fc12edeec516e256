import { createContext, use } from 'react'

/**
 * The scroll container of a pull request on a phone, where everything scrolls as one page. Null until it is
 * mounted. Undefined in the wide layout, where each tab scrolls by itself.
 */
const FlowRootContext = createContext<HTMLElement | null | undefined>(undefined)

export const PrFlowRootProvider = FlowRootContext

export const usePrFlowRoot = (): HTMLElement | null | undefined => use(FlowRootContext)
