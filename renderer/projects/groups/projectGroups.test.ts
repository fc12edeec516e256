/*
 * Checks how projects are grouped across machines and what happens to a draft that moves between
 * members of a group. Compact ids describe the projects, so that the grouping cases can be written
 * as lists of strings. The grouping cases mostly call the pure builder, while the draft cases fill
 * the real app store and the draft choices, run the move, and read both back. Store contents carry
 * over between tests unless a test or the `beforeEach` replaces them.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { draftChoices, forgetDraftChoices, setDraftChoices } from '../../threads/submissions/draftChoices.ts'
import { buildProjectGroups, type ProjectGroupOverrides } from './buildProjectGroups.ts'
import { detachProjectFromGroup, mergeProjectGroups, syncedProjectGroupMembers } from './groupOverrides.ts'
import { moveDraftToGroupMember } from './moveDraftToGroupMember.ts'
import { getProjectGroups } from './useProjectGroups.ts'

/**
 * Creates a project from `name@machine#repository`, which is also its id. All projects have the same path.
 */
function project(id: string): Project {
  // For `web@box#r` this gives the name `web` and the machine `box`. For `#r` the name is empty
  // and the machine undefined, which means a local project. The repository part is ignored here
  // and read by `build`.
  const [, name = '', machine] = /^([^@#]*)(?:@(\w+))?/.exec(id)!
  const place = machine ? { remoteServerId: machine } : {}
  return testProject(id, { name, ...place, location: { kind: 'posix', path: '/code/app', ...place } })
}
const NONE: ProjectGroupOverrides = { manualGroups: {} }
/**
 * The text after `#` serves as the repository key. An id without it gets null, so such a project
 * can only be matched by name.
 */
const build = (ids: string[], overrides = NONE) =>
  buildProjectGroups(ids.map(project), ({ id }) => id.split('#')[1] ?? null, overrides).groups
/**
 * Turns each group into one string of its members' ids, so an expected value shows both the order
 * of groups and the order within them.
 */
const idsOf = (groups: { members: Project[] }[]) =>
  groups.map(({ members }) => members.map(({ id }) => id).join(' '))

// In the case with two copies on one machine, `a#r` starts a group, `b#r` can't join it because
// that machine is taken, and `c@box#r` then joins the first group that accepts it.
it.each([
  [
    "groups copies of one repository that have different names, and puts this machine's first",
    ['web@box#r', 'site#r'],
    ['site#r web@box#r'],
  ],
  [
    'groups projects with the same name if their repository is unknown',
    ['App', 'app@box#r'],
    ['App app@box#r'],
  ],
  ['separates different repositories with the same name', ['app#r', 'app@box#s'], ['app#r', 'app@box#s']],
  [
    'separates two copies of a repository on the same machine',
    ['a#r', 'b#r', 'c@box#r'],
    ['a#r c@box#r', 'b#r'],
  ],
  ['separates projects without a name', ['#r', '@box#r'], ['#r', '@box#r']],
  ['sorts groups by their first project', ['b@box', 'a', 'b'], ['b b@box', 'a']],
])('the list of projects %s', (_name, ids, expected) => {
  expect(idsOf(build(ids))).toEqual(expected)
})

// A group matched by name alone has null sync keys, so `app` shares settings with nobody but
// itself.
it('syncs settings between projects only if they share a repository or the user has merged them', () => {
  const [byName] = build(['app', 'app@box'])
  expect(syncedProjectGroupMembers(byName!, 'app')).toHaveLength(1)

  const ids = ['app', 'other@box', 'third']
  // The three names differ and no repository is known, so each project starts its own group.
  const [app, other, third] = build(ids)
  // `app` and `third` are both on this machine, and a group holds at most one project per machine.
  expect(mergeProjectGroups(NONE, app!, third!)).toBeUndefined()
  const merged = mergeProjectGroups(NONE, app!, other!)!
  expect(syncedProjectGroupMembers(build(ids, merged)[0]!, 'app')).toHaveLength(2)
  // Detaching gives `app` a key of its own, while `other@box` keeps the merged group's id and is
  // left alone in it. That makes three groups again, in the order of the ids.
  expect(idsOf(build(ids, detachProjectFromGroup(merged, 'app')))).toEqual(ids)
})

describe('with projects on two machines', () => {
  beforeEach(() => useAppStore.setState({ projects: ['here', 'there@box'].map(project), draftContents: {} }))

  // The names `here` and `there` differ, so the two projects can only be joined through equal
  // repository keys.
  it('groups copies of a repository that were cloned by SSH and by HTTPS', () => {
    const setRemotes = (ahead: number) =>
      useGitStatusStore.setState({
        statuses: {
          here: { ahead, remoteInfo: { url: 'git@forge.example:Team/app.git' } },
          'there@box': { ahead, remoteInfo: { url: 'https://forge.example/team/app' } },
        } as never,
      })
    setRemotes(0)
    const grouping = getProjectGroups()
    expect(idsOf(grouping.groups)).toEqual(['here there@box'])
    // This replaces the statuses object but leaves the URLs as they were. `toBe` then proves that
    // the cached grouping is reused rather than rebuilt with equal contents.
    setRemotes(1)
    expect(getProjectGroups()).toBe(grouping)
  })

  const draft = (content: string, attachments: DraftContent['attachments'] = []): DraftContent => ({
    segments: [{ kind: 'text', content }],
    attachments,
  })

  it('moves a draft with its files to the other machine, and puts it before the text there', () => {
    const file = { id: 'f', path: '/notes.md', name: 'notes.md', isImage: false }
    useAppStore.setState({ draftContents: { 'there@box': draft('moved', [file]), here: draft('held') } })
    // The empty callback ends the move before it would open the draft in a pane or the window.
    moveDraftToGroupMember('there@box', 'here', { onSelectProject() {} })
    // The missing `there@box` entry matters too, because the source draft has to be discarded. The
    // file gets the machine it came from as its source, since its path belongs to that machine.
    expect(useAppStore.getState().draftContents).toEqual({
      here: {
        segments: ['moved', '\n\n', 'held'].map((content) => ({ kind: 'text', content })),
        attachments: [{ ...file, source: { remoteServerId: 'box' } }],
      },
    })
  })

  it("moves the quick composer's draft, and not the one of the main window", () => {
    // The quick composer's draft has its own id with a `quick:` prefix, so both drafts of a
    // project can exist side by side.
    useAppStore.setState({ draftContents: { 'there@box': draft('main'), 'quick:there@box': draft('quick') } })
    moveDraftToGroupMember('there@box', 'here', { quickComposer: true, onSelectProject() {} })
    expect(useAppStore.getState().draftContents).toEqual({
      'there@box': draft('main'),
      'quick:here': draft('quick'),
    })
  })

  it.each([
    ["doesn't get the worktree that was chosen for an empty draft", {}, undefined],
    ['gets the worktree of the draft to which it is added', { here: draft('held') }, '/cake'],
  ])('a moved draft %s', (_name, held, worktreePath) => {
    useAppStore.setState({ draftContents: { 'there@box': draft('moved'), ...held } })
    // The choice is stored before the move. It is forgotten if `here` has no text, and survives if
    // the moved text joins a held draft.
    setDraftChoices('here', { worktree: { isWorktree: true, worktreePath: '/cake' } })
    moveDraftToGroupMember('there@box', 'here', { onSelectProject() {} })
    expect(draftChoices('here').worktree?.worktreePath).toBe(worktreePath)
  })

  it.each([
    ['together with its text', { 'there@box': draft('moved'), here: draft('held') }, 1],
    ['even if there is no text yet', {}, 1],
    ["unless only the other machine's draft has text", { here: draft('held') }, undefined],
  ])('moves the candidates of an experiment %s', (_name, draftContents, count) => {
    // Candidates left by the previous case would make the last one fail, because it expects none,
    // and `beforeEach` doesn't reset draft choices.
    forgetDraftChoices('here')
    useAppStore.setState({ draftContents })
    const config = { model: 'oak', approvalPolicy: 'full-access' }
    setDraftChoices('there@box', {
      candidates: [{ id: 'c', agentKind: 'codex', config, modelLabel: 'Oak' }],
    })
    moveDraftToGroupMember('there@box', 'here', { onSelectProject() {} })
    const { candidates } = draftChoices('here')
    expect(candidates?.length).toBe(count)
    // The user has allowed this on the other machine only.
    expect(candidates?.[0]?.config.approvalPolicy).toBeUndefined()
  })
})
