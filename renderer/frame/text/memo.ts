import {
  createElement,
  type DependencyList,
  type FunctionComponent,
  // oxlint-disable-next-line no-restricted-imports
  memo as memoOfReact,
  type NamedExoticComponent,
  useMemo,
} from 'react'
import { useActiveLocale } from './useActiveLocale.ts'

/*
 * A new language draws the window anew without mounting it anew: drafts, terminals and scroll positions stay. What
 * React remembers is left out of that, so whatever holds texts is remembered by these instead.
 */

/** React's `memo`, for components that show texts. */
export function memo<Props extends object>(
  Component: FunctionComponent<Props>,
  areEqual?: (before: Readonly<Props>, after: Readonly<Props>) => boolean,
): NamedExoticComponent<Props> {
  function Remembered(props: Props) {
    useActiveLocale()
    return createElement(Component, props)
  }
  return memoOfReact(Remembered, areEqual)
}

/** React's `useMemo`, for values that hold texts. */
export function useTextMemo<Value>(create: () => Value, dependencies: DependencyList): Value {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  return useMemo(create, [...dependencies, useActiveLocale()])
}
