import { useEffect } from 'react'
import { create } from 'zustand'

interface PortsState {
  /** Incremented to reload the ports. */
  refreshVersion: number
  /** Incremented to open the form in which the user forwards a port by its number. */
  manualForwardVersion: number
  loading: boolean
  requestRefresh: () => void
  requestManualForward: () => void
  setLoading: (loading: boolean) => void
}

/** Connects the ports panel with its buttons, which are in the header above it. */
export const usePortsStore = create<PortsState>()((set) => ({
  refreshVersion: 0,
  manualForwardVersion: 0,
  loading: false,
  requestRefresh: () => set((state) => ({ refreshVersion: state.refreshVersion + 1 })),
  requestManualForward: () => set((state) => ({ manualForwardVersion: state.manualForwardVersion + 1 })),
  setLoading: (loading) => set((state) => (state.loading === loading ? {} : { loading })),
}))

/** Shows in the panel's header that the ports are loading. */
export function useLoadingMark(isLoading: boolean): void {
  useEffect(() => {
    const { setLoading } = usePortsStore.getState()
    setLoading(isLoading)
    return () => setLoading(false)
  }, [isLoading])
}
