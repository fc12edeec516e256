/*
 * Puts an agent's programs and settings in place for a host under test. Packages go into a
 * download folder shared between calls, one subfolder per kind and version, and later calls reuse
 * it. Each call then links the executables into the caller's folder, writes the settings made for
 * the model's address, and returns the environment variables to run the agent with.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { installPackage } from '../install/npm.ts'
import type { AgentSetup } from './realAgents.ts'

const DOWNLOADS = fileURLToPath(new URL('../../../.cache/agents', import.meta.url))

/** The developer's own npm settings, for hosts that run with a temporary home folder and install adapters. */
export const npmSettings = () => ({
  npm_config_userconfig: process.env.npm_config_userconfig ?? join(homedir(), '.npmrc'),
  npm_config_cache: process.env.npm_config_cache ?? join(homedir(), '.npm'),
  npm_config_registry: process.env.npm_config_registry,
  NODE_EXTRA_CA_CERTS: process.env.NODE_EXTRA_CA_CERTS,
})

/**
 * Installs an agent into a folder of programs, and its settings into a home folder.
 * The agent uses the model at `address`.
 */
export async function layAgent(
  agent: AgentSetup,
  { home, programs, address }: { home: string; programs: string; address: string },
): Promise<Record<string, string>> {
  const downloaded = await download(agent)
  await mkdir(programs, { recursive: true })
  // `symlink` fails if the name is already taken, so laying the same agent twice into one
  // `programs` folder throws.
  for (const name of await readdir(downloaded)) await symlink(join(downloaded, name), join(programs, name))
  const { env, files } = agent.setUp(address)
  await writeFiles(home, files)
  return env ?? {}
}

async function download({ kind, npm: name, version }: AgentSetup): Promise<string> {
  const folder = join(DOWNLOADS, `${kind}-${version}`)
  const mark = join(folder, 'complete')
  if (!existsSync(mark)) {
    await mkdir(folder, { recursive: true })
    await installPackage(
      { name, version, omitOptional: false },
      { folder, signal: new AbortController().signal },
    )
    // Written last, so an install that throws leaves no mark and the next call installs again.
    await writeFile(mark, '')
  }
  return join(folder, 'node_modules', '.bin')
}

export async function writeFiles(folder: string, files: Record<string, string | object> = {}): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    // Names may contain subfolders, which don't exist yet in a fresh home folder.
    await mkdir(dirname(join(folder, name)), { recursive: true })
    await writeFile(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content))
  }
}
