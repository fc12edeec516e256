import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { useStore } from 'zustand'
import type { DeviceWorkspaceModel } from './createDeviceWorkspace.ts'

/**
 * Restores the focus after an operation, because the controls are disabled during the operation and lose it.
 * If the user has moved the focus, it stays there.
 */
export function useKeptFocus(region: RefObject<HTMLElement | null>, { store }: DeviceWorkspaceModel): void {
  const held = useRef<HTMLElement | null>(null)
  useEffect(
    () =>
      // Read the focus here, because it is already lost after the controls have rendered as disabled.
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
