/*
 * Creates one stream per mounted provider, runs it for as long as the provider is mounted, and
 * hands it down through context. The hooks return that stream, or a selected part of its store,
 * and throw outside a provider.
 */
import { createContext, type ReactNode, use, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import {
  createDeviceStream,
  type DeviceStream,
  type DeviceStreamOptions,
  type DeviceStreamState,
} from './createDeviceStream.ts'

const StreamContext = createContext<DeviceStream | null>(null)

/** Provides one live stream. Options are read only once, so set a `key` to switch to another stream. */
export function DeviceStreamProvider({
  children,
  ...options
}: DeviceStreamOptions & { children: ReactNode }) {
  const [stream] = useState(() => createDeviceStream(options))
  // The function that begin returns becomes the effect's cleanup, so unmounting stops the stream.
  useEffect(() => stream.begin(), [stream])
  return <StreamContext value={stream}>{children}</StreamContext>
}

export function useDeviceStream(): DeviceStream {
  const stream = use(StreamContext)
  if (!stream) throw new Error('There is no live picture around this.')
  return stream
}

export const useDeviceStreamState = <Value,>(select: (state: DeviceStreamState) => Value): Value =>
  useStore(useDeviceStream().store, select)
