/*
 * Edits a project's actions, each a command with a name and an icon. The cards of existing actions
 * save every change through the group writers, with text waiting for a pause in typing. The last
 * card instead collects a draft, which is held under the project's id and becomes an action only
 * when the user adds it. Until then, text in the draft counts as unsaved work for leaving the
 * page.
 */
import { Input } from '@heroui/react/input'
import { Popover } from '@heroui/react/popover'
import { Plus, Trash2 } from 'lucide-react'
import { useRef } from 'react'
import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'
import type { Project, ProjectAction } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { useConfirmBeforeLeaving } from '../../frame/controls/leavePage.ts'
import { TextArea, type TextAreaProps } from '../../frame/controls/TextArea.tsx'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import { ACTION_ICONS, renderActionIcon } from '../../frame/util/actionIcons.tsx'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { MobileCircleButton, MobilePageBottomActions } from '../../shell/phone/pageSlots.tsx'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { isComposing } from '../../frame/util/isComposing.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'
import { useEditedText } from '../widgets/useEditedText.ts'
import { changeGroupProjectAction, removeGroupProjectAction, setGroupProjectActions } from './groupWriters.ts'
import { SettingDifferenceNotice } from './SettingDifferenceNotice.tsx'
import { SettingScopeNote } from './SettingScopeNote.tsx'

/** How long to wait for a pause in typing before saving, because each save goes to every synced machine. */
const REST_MS = 300
const CARD_CLASS = 'group space-y-2 rounded-md border border-border p-2'
/**
 * The draft starts with these values and returns to them after adding. The type also defines which
 * fields ActionCard may patch.
 */
const EMPTY_ACTION = { name: '', command: '', icon: 'play' }
/**
 * Holds the drafts of new actions by project id. The schema has the same fields as EMPTY_ACTION,
 * so the two have to change together.
 */
const typedAction = createTypedForm(
  'action',
  lazy(() => z.object({ name: text, command: text, icon: text })),
)

export function ProjectActionsSection({ project: { id, scripts } }: { project: Project }) {
  // Missing scripts or actions count as an empty list. The difference notice reads the other
  // members with the same fallback, so that a missing list and an empty one give equal values.
  const actions = scripts?.actions ?? []
  return (
    <SettingsPage
      title={t('Actions')}
      description={t("Commands that you can run from the project's menu or the command palette.")}
    >
      <SettingScopeNote projectId={id} scope="shared" />
      <SettingDifferenceNotice
        projectId={id}
        setting={t('Actions')}
        read={(member) => member.scripts?.actions ?? []}
        onApplyEverywhere={() => setGroupProjectActions(id, actions)}
      />
      {actions.map((action) => (
        <ActionCard key={action.id} projectId={id} action={action} />
      ))}
      <NewActionCard projectId={id} />
    </SettingsPage>
  )
}

function ActionCard({ projectId, action }: { projectId: string; action: ProjectAction }) {
  const isCompact = useCompactLayout()
  const actionId = action.id
  // Sends only the changed fields with the action's id. A delayed save of the name therefore
  // carries no outdated command with it.
  const update = (patch: Partial<typeof EMPTY_ACTION>) =>
    changeGroupProjectAction(projectId, { kind: 'update', actionId, patch })
  // The name may be missing, and the field then starts empty. Similarly, an icon that isn't a
  // string is shown as 'play'.
  const name = useEditedText(action.name ?? '', (text) => update({ name: text }), REST_MS)
  const command = useEditedText(action.command ?? '', (text) => update({ command: text }), REST_MS)
  // In the wide layout, the delete button appears only while the card is hovered or has the focus.
  // It stays visible for coarse pointers, which can't hover, and in the compact layout.
  return (
    <div role="group" aria-label={action.name} className={CARD_CLASS}>
      <div className="flex items-center gap-2">
        <ActionIconPicker
          value={typeof action.icon === 'string' ? action.icon : 'play'}
          onChange={(icon) => update({ icon })}
        />
        <Input {...name} aria-label={t('Name of the action')} className="min-w-0 flex-1" />
        <IconButton
          label={t('Delete action')}
          className={
            isCompact
              ? ''
              : 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100'
          }
          onPress={() => {
            // The removal takes effect at once and returns the function that reverses it, which is
            // handed to the undo offer.
            const restore = removeGroupProjectAction(projectId, actionId)
            offerUndo(t('The action was deleted.'), restore)
          }}
        >
          <Trash2 className="text-danger" />
        </IconButton>
      </div>
      <CommandField {...command} aria-label={t('Command of the action')} />
    </div>
  )
}

function NewActionCard({ projectId }: { projectId: string }) {
  const isCompact = useCompactLayout()
  const nameField = useRef<HTMLInputElement>(null)
  const [draft, setDraft] = typedAction.useTyped(projectId, EMPTY_ACTION)
  // Trimmed values serve the checks and the saved action, while the fields show the draft as
  // typed. Otherwise, the space after 'npm' would vanish before 'test' could follow.
  const name = draft.name.trim()
  const command = draft.command.trim()
  const isComplete = name !== '' && command !== ''
  // Text in either field is enough to ask before leaving, even if the action is incomplete. A
  // changed icon alone is not. The callback drops this project's draft.
  useConfirmBeforeLeaving(name !== '' || command !== '', () => typedAction.forget(projectId))
  function add(): void {
    // Enter in the name field gets here without the button, so an incomplete draft has to be
    // stopped. A name 'Test' with a blank command stays in the form.
    if (!isComplete) return
    // The new id is what later updates and the removal use to find the action.
    changeGroupProjectAction(projectId, {
      kind: 'add',
      action: { id: crypto.randomUUID(), name, command, icon: draft.icon },
    })
    // With blank fields again, leaving the page no longer asks for confirmation.
    setDraft(EMPTY_ACTION)
    // Keep the focus in the form, since the pressed button is disabled now. Not on a phone, where the
    // keyboard would cover the new action.
    if (!isCompact) nameField.current?.focus()
  }
  // Enter in the name field adds the action, except while an input method is composing, when the
  // key belongs to the composed text. In the compact layout, the add button goes to the page's
  // bottom actions, and ProjectSettingsOverlay renders the bottom bar for this section.
  return (
    <div role="group" aria-label={t('New action')} className={`${CARD_CLASS} border-dashed`}>
      <div className="flex items-center gap-2">
        <ActionIconPicker value={draft.icon} onChange={(icon) => setDraft({ ...draft, icon })} />
        <Input
          ref={nameField}
          aria-label={t('Name of the new action')}
          placeholder={t('Name')}
          className="min-w-0 flex-1"
          value={draft.name}
          onChange={({ target }) => setDraft({ ...draft, name: target.value })}
          onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && add()}
        />
      </div>
      <CommandField
        aria-label={t('Command of the new action')}
        placeholder={t('Command, such as npm test')}
        value={draft.command}
        onChange={({ target }) => setDraft({ ...draft, command: target.value })}
      />
      {isCompact ? (
        <MobilePageBottomActions side="right">
          <MobileCircleButton
            variant="primary"
            aria-label={t('Add action')}
            isDisabled={!isComplete}
            onPress={add}
          >
            <Plus />
          </MobileCircleButton>
        </MobilePageBottomActions>
      ) : (
        <Button fullWidth variant="ghost" isDisabled={!isComplete} onPress={add}>
          <Plus />
          {t('Add action')}
        </Button>
      )}
    </div>
  )
}

/**
 * Used for existing and new commands alike. The fixed properties follow the spread, so they win
 * over the caller's, including className. Spell checking and automatic capitals are off because
 * they would mark or change commands.
 */
function CommandField(props: TextAreaProps) {
  const isCompact = useCompactLayout()
  return (
    <TextArea
      {...props}
      autoSize
      fullWidth
      spellCheck={false}
      autoCapitalize="off"
      className={`block font-mono ${isCompact ? '' : 'min-h-[3lh]'}`}
    />
  )
}

/**
 * Shows the current icon on a button and the available ones in a grid behind it. A value that
 * matches no name in ACTION_ICONS leaves all of them unpressed.
 */
function ActionIconPicker({ value, onChange }: { value: string; onChange: (name: string) => void }) {
  return (
    <Popover>
      <IconButton label={t('Choose an icon')} className="shrink-0 border border-border">
        {renderActionIcon(value)}
      </IconButton>
      <Popover.Content placement="bottom start">
        <Popover.Dialog aria-label={t('Choose an icon')} className="grid grid-cols-6 gap-1 p-2">
          {ACTION_ICONS.map(({ name, icon: Icon }) => (
            <IconButton
              key={name}
              label={name}
              className="aria-pressed:bg-default-soft-hover"
              tooltip={false}
              isActive={name === value}
              aria-pressed={name === value}
              onPress={() => onChange(name)}
            >
              <Icon />
            </IconButton>
          ))}
        </Popover.Dialog>
      </Popover.Content>
    </Popover>
  )
}
