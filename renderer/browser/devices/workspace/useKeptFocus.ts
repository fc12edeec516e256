import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { useStore } from 'zustand'
import type { DeviceWorkspaceModel } from './createDeviceWorkspace.ts'

/** Controls are off while something runs, and lose the focus by that. It comes back unless the user has moved it. */
export function useKeptFocus(region: RefObject<HTMLElement | null>, { store }: DeviceWorkspaceModel): void {
  const held = useRef<HTMLElement | null>(null)
  useEffect(
    () =>
      // Once the controls are drawn as off, the focus is gone already.
      store.subscribe(({ isBusy }, last) => {
        if (isBusy && !last.isBusy) held.current = region.current?.ownerDocument.activeElement as HTMLElement
      }),
    [store, region],
  )
  const isBusy = useStore(store, (state) => state.isBusy)
  useLayoutEffect(() => {
    const page = region.current?.ownerDocument
    if (!isBusy && page?.activeElement === page?.body) held.current?.focus()
  }, [region, isBusy])
}
