/*
 * Renders a composer button that opens a menu for a family of models, with a column for each part
 * of the family. Each column selects its own model, and may select an effort too. The effort of
 * the thread itself comes in through separate props, and the scope in the family selection decides
 * whether it goes into the first column or into a section of its own below. Nothing here stores a
 * choice: values come from the props, and changes go back through the handlers in them.
 */
import { Layers } from 'lucide-react'
import type { ReactNode } from 'react'
import { EffortControl } from '../../../agents/controls/EffortControl.tsx'
import { type CollapsibleLabelProps, PickerTrigger } from '../../../agents/controls/PickerTrigger.tsx'
import { usePickerOpenState } from '../../../agents/controls/usePickerOpenState.ts'
import { ModelMenu } from '../../../agents/menu/ModelMenu.tsx'
import { ResponsiveMenuSurface } from '../../../frame/controls/ResponsiveMenuSurface.tsx'
import { t } from '../../../frame/text/t.ts'
import type { EffortContextControl, FamilySelect, FamilySelection } from '../../types.ts'
import { familySelectionSummary } from '../controlFacts.ts'

type PanelProps = EffortContextControl & { familySelection: FamilySelection }

/** Selects a combination of models that work together, and their reasoning effort. */
export function ModelFamilyControl(
  props: PanelProps & CollapsibleLabelProps & { onOpenChange?: (isOpen: boolean) => void },
) {
  // The trigger only ever opens the menu, while the surface can also close it, and both go through
  // this one setter.
  const { isOpen, setOpen } = usePickerOpenState(props)
  const title = t('Model family options')
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={title}
      contentClassName="w-120 max-w-[calc(100vw-2rem)]"
      dialogClassName="max-h-168 p-0"
      trigger={
        <PickerTrigger
          appearance="composer"
          className="quorvane-composer-effort-control"
          label={title}
          text={familySelectionSummary(props.familySelection)}
          icon={<Layers />}
          collapse={props}
          isDisabled={props.isDisabled}
          onOpen={() => setOpen(true)}
        />
      }
    >
      <ModelFamilyPanel {...props} />
    </ResponsiveMenuSurface>
  )
}

/**
 * Stands apart from the surface, so the same content can be rendered without the button. Missing
 * lists default to empty, which hides the sections that depend on them.
 */
export function ModelFamilyPanel(props: PanelProps) {
  const { familySelection, efforts = [], effortValue = '', contextSizes = [], isDisabled } = props
  const { agentKind, columns, effortScope } = familySelection
  // This is false when there are no efforts, so the checks below can use it both as a condition
  // and as the select's data.
  const ownEffort = efforts.length > 0 && {
    options: efforts,
    value: effortValue,
    // The handler is optional in the props, so this wrapper gives the select a function in any
    // case. Without a handler, a choice has no effect.
    onChange: (id: string) => props.onEffortChange?.(id),
  }
  const sharedNote = t('This effort applies to all models of the family.')

  // The last section passes no efforts to its control, as those belong to the sections above. It
  // appears only if there is a context size, thinking or workflows to set, because its border and
  // padding would otherwise show around nothing.
  return (
    <div className="divide-y divide-separator *:p-3">
      <div className="grid grid-cols-2 gap-3">
        {columns.map(({ id, label, icon, models, effort }, index) => {
          // With the scope "primary", the first column shows the thread's own effort in preference
          // to the column's. If the thread has no efforts, or for the other columns, the column's
          // own effort is used, and without one the column has no effort select.
          const select = (index === 0 && effortScope === 'primary' && ownEffort) || effort
          return (
            <section key={id} aria-label={label} className="flex min-w-0 flex-col gap-2">
              <h3 className="truncate text-sm font-medium">{label}</h3>
              <FamilyColumnModelSelect
                agentKind={agentKind}
                label={label}
                icon={icon}
                select={models}
                isDisabled={isDisabled}
              />
              {select && (
                <FamilyEffortSelect
                  label={t('Effort for {label}', { label })}
                  select={select}
                  isDisabled={isDisabled}
                />
              )}
            </section>
          )
        })}
      </div>
      {effortScope === 'shared' && ownEffort && (
        <section aria-label={sharedNote} className="flex flex-col gap-2">
          <FamilyEffortSelect label={t('Effort')} select={ownEffort} isDisabled={isDisabled} />
          <p className="text-xs text-muted">{sharedNote}</p>
        </section>
      )}
      {(contextSizes.length > 0 || props.thinkingSupported || props.workflows) && (
        <div>
          <EffortControl
            triggerAppearance="field"
            label={t('Options')}
            contextSizes={contextSizes}
            contextValue={props.contextValue}
            onContextChange={props.onContextChange}
            confirmContextChange={props.confirmContextChange}
            contextSizeReloadStopsSubagents={props.contextSizeReloadStopsSubagents}
            thinkingSupported={props.thinkingSupported}
            thinkingValue={props.thinkingValue}
            onThinkingChange={props.onThinkingChange}
            workflows={props.workflows}
            isDisabled={isDisabled}
          />
        </div>
      )}
    </div>
  )
}

type SelectProps = { label: string; select: FamilySelect; isDisabled?: boolean }

/**
 * Reuses the general model menu for one column. The provider list is empty because the choices
 * come from the option scope, and only the model id of a pick is passed on, since the agent is
 * fixed for the family.
 */
export function FamilyColumnModelSelect({
  agentKind,
  label,
  icon,
  select,
  isDisabled,
}: SelectProps & { agentKind: string; icon?: ReactNode }) {
  return (
    <ModelMenu
      triggerAppearance="field"
      menuLabel={label}
      providers={[]}
      currentAgentKind={agentKind}
      currentModel={select.value}
      optionScope={{ label, icon, options: select.options }}
      isDisabled={isDisabled}
      onChange={({ model }) => select.onChange(model)}
    />
  )
}

/**
 * The visible caption is the same in each column, so the label given to the control has to name
 * the column, as in "Effort for {label}".
 */
export function FamilyEffortSelect({ label, select, isDisabled }: SelectProps) {
  return (
    <div className="flex flex-col gap-1">
      <span className="text-xs text-muted">{t('Effort')}</span>
      <EffortControl
        triggerAppearance="field"
        label={label}
        efforts={select.options}
        effortValue={select.value}
        onEffortChange={select.onChange}
        isDisabled={isDisabled}
      />
    </div>
  )
}
