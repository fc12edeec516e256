import { useEffect } from 'react'
import { create } from 'zustand'

interface PortsState {
  /** Grows with each press of the button that reads the ports again. */
  refreshVersion: number
  /** Grows with each press of the button that forwards a port by its number. */
  manualForwardVersion: number
  loading: boolean
  requestRefresh: () => void
  requestManualForward: () => void
  setLoading: (loading: boolean) => void
}

/** Between the ports panel and the buttons in the header above it. */
export const usePortsStore = create<PortsState>()((set) => ({
  refreshVersion: 0,
  manualForwardVersion: 0,
  loading: false,
  requestRefresh: () => set((state) => ({ refreshVersion: state.refreshVersion + 1 })),
  requestManualForward: () => set((state) => ({ manualForwardVersion: state.manualForwardVersion + 1 })),
  setLoading: (loading) => set((state) => (state.loading === loading ? {} : { loading })),
}))

/** Has the buttons above the panel show that it reads. */
export function useLoadingMark(isLoading: boolean): void {
  useEffect(() => {
    const { setLoading } = usePortsStore.getState()
    setLoading(isLoading)
    return () => setLoading(false)
  }, [isLoading])
}
