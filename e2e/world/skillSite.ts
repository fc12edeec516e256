/*
 * Serves a fixed list of skills over HTTP on loopback. The server starts as soon as the module is
 * imported, and the top-level `await` holds importers back until its port is known. They then pass
 * the exported variables to a program, which sends its searches and downloads here.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { skillFile } from '../steps/extensions.ts'

const SKILLS = [
  ['Review tables', 'bakers/skills', 1_204_310],
  ['tables-to-csv', 'bakers/skills', 48_100],
  ['accessible-data-tables-with-keyboard-navigation', 'a-rather-long-organisation/design-system-skills', 7],
] as const

const slug = (name: string) => name.toLowerCase().replaceAll(' ', '-')

/** A local server that answers like skills.sh. It never keeps the test process alive. */
const site = createServer(({ url = '' }, response) => {
  const { pathname, searchParams } = new URL(url, 'http://site')
  const wanted = searchParams.get('q') ?? ''
  // `tables` finds all three, and so does an empty query. Capitals or spaces in a query match
  // nothing, because slugs have neither.
  const found = SKILLS.filter(([name]) => slug(name).includes(wanted))
  const name = pathname.split('/').at(-1)!
  const answer =
    pathname === '/api/search'
      ? { skills: found.map(([name, source, installs]) => ({ name, source, installs })) }
      : { files: [{ path: 'SKILL.md', contents: skillFile(name, 'Sets tables.') }] }
  response.end(JSON.stringify(answer))
})
await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
site.unref()

const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
export const SKILL_SITE = { SKILLS_API_URL: address, SKILLS_DOWNLOAD_URL: address }
