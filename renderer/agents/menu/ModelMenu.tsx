/*
 * Connects the trigger button, the responsive surface and the panel that lists the choices. The
 * open state is shared by the trigger and the surface, and a choice in the panel comes back
 * through handleChoose, which closes the menu and informs the owner. The selection itself isn't
 * stored here: it is described anew from the props on each render.
 */
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { PickerTrigger } from '../controls/PickerTrigger.tsx'
import { usePickerOpenState } from '../controls/usePickerOpenState.ts'
import { AgentProviderIcon } from '../icon/AgentProviderIcon.tsx'
import { ProductMarkIcon } from '../icon/ProductMarkIcon.tsx'
import { describeModelSelection } from './describeModelSelection.ts'
import type { ModelMenuItem } from './modelMenuItem.ts'
import { ModelMenuPanel } from './ModelMenuPanel.tsx'
import type { ModelMenuProps } from './modelMenuProps.ts'

/** The control that selects a model, or a crew of several agents. */
export function ModelMenu(props: ModelMenuProps) {
  const { providers, currentAgentKind, optionScope, crewSection, triggerAppearance = 'composer' } = props
  const { mobile } = useResponsiveMenuMode()
  // An empty list disables the control, unless it offers only crews. The options of a scope count
  // in place of the providers, so an empty scope disables it even if there are providers.
  const isDisabled =
    props.isDisabled === true || ((optionScope?.options ?? providers).length === 0 && !crewSection?.onlyCrews)
  // The computed isDisabled comes after the props, so it overrides the one passed in.
  const { isOpen, setOpen, openings } = usePickerOpenState({ ...props, isDisabled })
  const selection = describeModelSelection(props)
  const { entry, mainLine, secondLine } = selection
  const label = optionScope?.label ?? props.menuLabel ?? t('Model')

  // Checks isDisabled again, because the control may become disabled while the menu is open. Crews
  // are reported to crewSection and never reach onChange.
  function handleChoose(item: ModelMenuItem): void {
    if (isDisabled) return
    setOpen(false)
    if (item.type === 'crew') crewSection?.onSelect({ crewId: item.crewId })
    if (item.type === 'new-crew') crewSection?.onSelect({ newCrew: true })
    if (item.type !== 'model') return
    const { providerKind: agentKind, modelId: model, presentationMode } = item
    // A row with familyModelIds stands for a whole family, so the receiver may settle on another
    // member than modelId.
    const selectionIntent = item.familyModelIds ? 'family' : 'exact'
    // Don't use a transition here: a message that is sent immediately afterwards would still go to the
    // previous agent.
    props.onChange({ agentKind, model, ...(presentationMode && { presentationMode }), selectionIntent })
  }

  const providerIcon = currentAgentKind && (
    <AgentProviderIcon
      kind={currentAgentKind}
      icon={entry?.icon}
      fallbackLabel={entry?.label}
      tone="active"
    />
  )
  // The trigger's icon is the crew's mark, then the scope's icon, then the agent's. The panel is
  // keyed by openings, so a new value remounts it and discards state such as a typed search.
  return (
    <ResponsiveMenuSurface
      isPicker
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={label}
      contentClassName="w-96"
      dialogClassName="flex max-h-112 flex-col p-0"
      sheetClassName="m-sheet--model-picker"
      trigger={
        <PickerTrigger
          appearance={triggerAppearance}
          label={label}
          text={(triggerAppearance === 'label' && props.triggerLabel) || mainLine || label}
          detail={secondLine}
          icon={
            crewSection?.current ? (
              <ProductMarkIcon className="size-4" />
            ) : (
              (optionScope?.icon ?? providerIcon)
            )
          }
          className="quorvane-composer-model-control"
          collapse={props}
          isDisabled={isDisabled}
          onOpen={() => setOpen(true)}
        />
      }
    >
      {({ expanded }) => (
        <ModelMenuPanel
          key={openings}
          menu={props}
          selection={selection}
          label={label}
          mobile={mobile}
          expanded={expanded}
          onChoose={handleChoose}
          onClose={() => setOpen(false)}
        />
      )}
    </ResponsiveMenuSurface>
  )
}
