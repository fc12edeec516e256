/*
 * Searches the marketplace and installs skills from it. Both paths go through `ask`, which limits
 * the time and size of an answer, checks its shape and turns failures into a `HostError`. Search
 * results get ids of the form `owner/repository/name`, and the installation takes such an id apart
 * again to build the download's address. Downloaded files are first written to a temporary home
 * and then handed to `importSkills`.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import * as z from 'zod'
import type { MarketplaceSkill } from '../../renderer/contracts/records/extensions/skill.ts'
import { isInside } from '../files/projectPath.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { importSkills, type SkillImport } from './changeSkills.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

/*
 * The catalogue of skills.sh, used in the same way and with the same environment variables as by its own
 * command, `npx skills`.
 */

const SITE = 'https://skills.sh'
const TIME_LIMIT_MS = 15_000
const MAX_FOUND = 100
/**
 * Compared with the length of the whole decoded answer, so it limits all files of a skill
 * together.
 */
const MAX_BYTES = 10 * 1024 * 1024
/** skills.sh refuses shorter queries. */
const MIN_QUERY_LENGTH = 2

/**
 * An entry without a source gets an empty one, which `searchSkills` then filters out. One without
 * installs sorts last.
 */
const FoundSchema = z.object({
  skills: z.array(
    z.object({ name: z.string(), source: z.string().default(''), installs: z.number().default(0) }),
  ),
})
const DownloadSchema = z.object({
  files: z.array(z.object({ path: z.string().min(1), contents: z.string() })).min(1),
})

/** Searches skills.sh, and returns the most used skills first. The site can't list all skills. */
export async function searchSkills(query: string, gone: AbortSignal): Promise<MarketplaceSkill[]> {
  if (query.length < MIN_QUERY_LENGTH) return []
  const site = process.env.SKILLS_API_URL || SITE
  const address = `${site}/api/search?${new URLSearchParams({ q: query, limit: String(MAX_FOUND) })}`
  const { skills } = await ask(address, FoundSchema, gone)
  // An id must split into exactly three parts later, so the source needs exactly one slash and the
  // name must not become empty. For example, "Big Tables" from `team/skills` becomes
  // `team/skills/big-tables`. Ranks are given after sorting and start at 1.
  return skills
    .filter(({ name, source }) => folderName(name) !== '' && /^[\w.-]+\/[\w.-]+$/.test(source))
    .toSorted((a, b) => b.installs - a.installs)
    .map(({ name, source, installs }, index) => ({
      id: `${source}/${folderName(name)}`,
      marketplace: 'skills-sh',
      skillId: folderName(name),
      name,
      source,
      rank: index + 1,
      installs,
      official: false,
    }))
}

export async function installSkill(
  id: string,
  to: Omit<SkillImport, 'sourcePath' | 'source' | 'mode'>,
  gone: AbortSignal,
): Promise<void> {
  // The name also becomes a folder on disk. Requiring that `folderName` leaves it unchanged admits
  // only lowercase letters, digits and single inner hyphens, so `..` or "Big Tables" is refused
  // before anything is requested.
  const [owner, repository, name, ...more] = id.split('/')
  if (!owner || !repository || !name || folderName(name) !== name || more.length > 0)
    throw notFound('This skill is not in the marketplace.')
  const site = process.env.SKILLS_DOWNLOAD_URL || SITE
  const address = `${site}/api/download/${[owner, repository, name].map(encodeURIComponent).join('/')}`
  const { files } = await ask(address, DownloadSchema, gone)

  // `importSkills` only accepts skills from the folders where agents keep them, so create the same folders
  // here.
  const home = await mkdtemp(join(tmpdir(), 'quorvane-skill-'))
  try {
    const folder = join(home, '.agents', 'skills', name)
    for (const { path, contents } of files) {
      // `resolve` applies `..` and lets an absolute path replace the folder, so the check below
      // sees where the file would really go. A path such as `.` gives the folder itself, which
      // can't be written as a file.
      const file = resolve(folder, path)
      if (!isInside(folder, file) || file === folder)
        throw new HostError(502, 'skill_invalid', 'This skill would write outside its folder.')
      await mkdir(dirname(file), { recursive: true })
      // The download doesn't say which files are executable, and many skills run their scripts by path.
      await writeFile(file, contents, { mode: contents.startsWith('#!') ? 0o755 : 0o644 })
    }
    // The temporary home serves as both `home` and `dataDir`, so the source's skill folders all
    // lie within it. The mode must be `copy`, because the home is deleted right afterwards, even
    // if the import fails.
    await importSkills([{ ...to, source: { home, dataDir: home }, sourcePath: folder, mode: 'copy' }])
  } finally {
    await rm(home, { recursive: true, force: true })
  }
}

/** Returns a skill's name as skills.sh writes it in URLs. */
const folderName = (name: string) =>
  name
    .toLowerCase()
    .replace(/[\s_]+/g, '-')
    .replace(/[^a-z0-9-]/g, '')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')

async function ask<Answer>(address: string, schema: z.ZodType<Answer>, gone: AbortSignal): Promise<Answer> {
  // The signal stays in force while the body is read, so a server that sends its answer slowly is
  // cut off too.
  const signal = withTimeLimit(gone, TIME_LIMIT_MS)
  let text = ''
  try {
    const response = await fetch(address, { signal })
    if (response.status === 404) throw notFound('This skill is not in the marketplace.')
    if (!response.ok) throw new Error(`It answered with status ${response.status}.`)
    const decoder = new TextDecoder()
    for await (const piece of response.body as unknown as AsyncIterable<Uint8Array>) {
      // With `stream`, a character whose bytes are split between two pieces is kept until the rest
      // arrives.
      text += decoder.decode(piece, { stream: true })
      if (text.length > MAX_BYTES)
        throw new HostError(413, 'skill_too_large', 'This skill is too large to be installed.')
    }
  } catch (error) {
    // The 404 and the size limit above already have their own codes. Everything else, such as a
    // timeout, a failed connection or another status, counts as unreachable.
    if (error instanceof HostError) throw error
    throw new HostError(
      502,
      'marketplace_unreachable',
      "The marketplace can't be reached from this machine.",
      {
        cause: error,
      },
    )
  }
  const answer = schema.safeParse(parse(text))
  if (answer.success) return answer.data
  throw new HostError(502, 'marketplace_changed', "The marketplace's answer can't be read.")
}

/**
 * Returns undefined for text that isn't JSON. Both schemas reject that, so it ends in the same
 * error as JSON of the wrong shape.
 */
function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
