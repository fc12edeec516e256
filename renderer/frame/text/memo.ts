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
 * A new language renders the window again without remounting it, so that drafts, terminals and scroll
 * positions stay. React's own `memo` and `useMemo` would keep the old texts, so use these for everything that
 * contains texts.
 */

/** Like React's `memo`, but also renders again when the language changes. */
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

/** Like React's `useMemo`, but also creates the value again when the language changes. */
export function useTextMemo<Value>(create: () => Value, dependencies: DependencyList): Value {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  return useMemo(create, [...dependencies, useActiveLocale()])
}
