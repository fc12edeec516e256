import { useEffect } from 'react'
import { create } from 'zustand'
import { locationHostPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { isLocalProject } from '../machines/machine.ts'

const useDetectedPaths = create<Record<string, string | undefined>>(() => ({}))
const asked = new Set<string>()

/**
 * Returns the icon file that the host has detected in a project on this machine. The host is asked once per
 * window.
 */
export function useDetectedProjectIcon(project: Project | undefined): string | undefined {
  const isDetectable = project && isLocalProject(project) && !isRemoteHttpWebsocketTransport()
  const location = isDetectable ? project.location : undefined
  const key = isDetectable ? `${project.id}|${locationHostPath(project.location)}` : ''
  useEffect(() => {
    if (location && !asked.has(key)) void detect(key, location)
  }, [key, location])
  return useDetectedPaths((paths) => paths[key])
}

async function detect(key: string, projectLocation: ProjectLocation): Promise<void> {
  asked.add(key)
  // If the folder can't be read, the project has no icon.
  const path = await callHost('detectProjectIcon', { projectLocation }).catch(() => null)
  if (path) useDetectedPaths.setState({ [key]: path })
}
