import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { HostContext } from '../../host/hostContext.ts'
import { parseHttpUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'

type Env = NodeJS.ProcessEnv

/** Whether the user has disabled everything that programs send about their use, in all programs at once. */
export const forbidsTelemetry = ({ DO_NOT_TRACK: wish }: Env): boolean => Boolean(wish) && wish !== '0'

/**
 * Returns the service that receives crash reports, as `https://KEY@HOST/PROJECT`. Empty if none is configured,
 * or if nothing may be sent.
 */
export const crashReceiver = (env: Env): string => {
  const { QUORVANE_CRASH_REPORTS_URL: address = '' } = env
  return dumpAddress(address) && !forbidsTelemetry(env) ? address : ''
}

/** Returns the address at which the service for crash reports accepts memory dumps. */
export function dumpAddress(receiver: string): string | undefined {
  const url = parseHttpUrl(receiver)
  const project = url?.pathname.split('/').pop()
  if (!url?.username || !project) return undefined
  const folder = url.pathname.slice(0, -project.length)
  return `${url.origin}${folder}api/${project}/minidump/?sentry_key=${url.username}`
}

type Watched = { settings: Pick<HostContext['settings'], 'read'> }

export type CrashDumps = {
  /**
   * Returns environment variables for the browser that shows the windows. They name a folder for crash dumps,
   * without which the browser writes none.
   */
  environment(): Record<string, string>
  /**
   * Sends the dumps if the user still allows it, and deletes them. If sending fails, they are kept for the
   * next start.
   */
  send(): Promise<void>
}

export function createCrashDumps({ settings }: Watched, folder: string, receiver: string): CrashDumps {
  const address = dumpAddress(receiver)
  const isWanted = ({ privacy }: SharedSettings = settings.read()) =>
    address !== undefined && privacy.crashReports && privacy.nativeCrashDumps
  return {
    environment: (): Record<string, string> => (isWanted() ? { BREAKPAD_DUMP_LOCATION: folder } : {}),
    async send() {
      const names = await readdir(folder, { recursive: true }).catch(() => [])
      for (const name of names.filter((each) => each.endsWith('.dmp'))) {
        const file = join(folder, name)
        if (isWanted()) {
          const form = new FormData()
          form.set('upload_file_minidump', new Blob([await readFile(file)]), 'crash.dmp')
          const answer = await fetch(address!, { method: 'POST', body: form })
          // The service may be busy. Retry at the next start.
          if (answer.status >= 500 || answer.status === 429) return
        }
        for (const part of [file, file.replace(/dmp$/, 'meta')]) await rm(part, { force: true })
      }
    },
  }
}
