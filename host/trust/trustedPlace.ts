import { homedir } from 'node:os'
import { checkFolder } from '../files/silentFolders.ts'
import { readSafely } from '../git/git.ts'
import { findUntrusted, folderNotTrusted } from './trustedFolders.ts'

declare const isChecked: unique symbol
/**
 * A folder in which programs may start that follow its files, such as agents. Many run hooks and MCP servers
 * that they find there, or send the user's keys where the folder's settings say.
 */
export type Place = string & { readonly [isChecked]: true }

/** Marks the user's home or a private folder of the host as trusted, without a check. */
export const ownPlace = (folder: string): Place => folder as Place

/**
 * Throws an error if the user doesn't trust the folder's files yet. Clients then ask them. `startPoint` is
 * what a new worktree will be made from.
 */
export async function trustedPlace(folder: string, startPoint?: string): Promise<Place> {
  const untrusted = await findUntrusted(folder, readSafely, startPoint)
  if (untrusted) throw folderNotTrusted(untrusted)
  return folder as Place
}

/**
 * Like `trustedPlace`, but returns undefined, for what can be left out until the user has agreed. Also returns
 * undefined if the folder's disk doesn't respond.
 */
export async function placeIfTrusted(folder: string): Promise<Place | undefined> {
  if ((await checkFolder(folder)) === 'silent') return undefined
  return (await findUntrusted(folder, readSafely)) ? undefined : (folder as Place)
}

/**
 * For MCP servers from the user's settings, which may start through `npx`. In a folder that isn't trusted yet,
 * that could run another program.
 */
export const placeOrHome = async (folder: string): Promise<Place> =>
  (await placeIfTrusted(folder)) ?? ownPlace(homedir())
