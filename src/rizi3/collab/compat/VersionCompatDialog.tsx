import { Info } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { dismissEditorFocus } from '../../editing/focus/focusGuards.ts'
import { getDesktopShell } from '../../shell/desktopShell.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { i18n, type TextKey, useTranslate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Checkbox } from '../../ui/controls/Checkbox.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Dialog } from '../../ui/overlays/Dialog.tsx'
import { Popover } from '../../ui/overlays/Popover.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { reportUnknownNodeOnLatest } from './compatReports.ts'
import { type UpgradeAvailability, useUpgradeAvailability } from './upgradeAvailability.ts'
import type { UpgradeScope } from './useUpgradeRequest.ts'
import compatStyles from './VersionCompatDialog.css?inline'

addStyles(compatStyles)

const PRODUCT = { product: 'Orvik' }

/** For so many seconds, the answer to whether there is an update may come before anything is chosen. */
const COUNTDOWN = 3

interface CompatDialogProps {
  /** Where the memo is shown, for reports. */
  scene: 'doc' | 'preview' | 'recording_note'
  /** The person goes on, reading only. */
  onContinue(): void
  onUpgrade(scope?: UpgradeScope): void
  upgrading: boolean
  timedOut: boolean
}

type Choice = 'continue' | 'upgrade' | UpgradeScope

/** Says that a memo holds more than this build can show, and offers the newer one. */
export function VersionCompatDialog({
  scene,
  onContinue,
  onUpgrade,
  upgrading,
  timedOut,
}: CompatDialogProps) {
  const translate = useTranslate()
  const availability = useUpgradeAvailability()
  const unknownNodes = useEditorStore(state => state.unknownNodes)
  const unknownNodeInfo = useEditorStore(state => state.unknownNodeInfo)
  const nodes = unknownNodes.length ? unknownNodes : unknownNodeInfo ? [unknownNodeInfo] : []
  const names = nodes.map(({ name }) => name).join(i18n.language === 'en' ? ', ' : '、')
  const [chosen, setChosen] = useState<Choice | null>(null)
  const seconds = useCountdown(availability.state === 'checking')
  useEffect(dismissEditorFocus, [])

  const isReported = useRef(false)
  useEffect(() => {
    if (availability.state !== 'no-update' || !nodes.length || isReported.current) return
    isReported.current = true
    reportUnknownNodeOnLatest({ nodes, scene, from: availability.from, detail: availability.detail })
  })

  const { title, description } = textsFor(availability.state, timedOut)
  const choices = timedOut ? [] : choicesFor(availability.state)
  const choice = chosen ?? choices.at(1) ?? 'continue'

  function confirm() {
    if (!choices.length || choice === 'continue') onContinue()
    else onUpgrade(choice === 'upgrade' ? undefined : choice)
  }

  return (
    <Dialog
      open
      // The choice is made anew once it is known whether there is an update.
      initialFocus="panel"
      title={translate(title, PRODUCT)}
      actions={
        <Button
          data-style="primary"
          onClick={confirm}
          disabled={seconds > 0 || upgrading}
          aria-busy={upgrading}
        >
          {translate(choices.length ? 'memo.compat.confirm' : 'memo.compat.gotit')}
          {seconds > 0 && ` (${seconds})`}
        </Button>
      }
    >
      {translate(description, { ...PRODUCT, names })}
      {choices.length > 0 && (
        <fieldset className="memo-compat-choices" disabled={upgrading} aria-label={translate(title, PRODUCT)}>
          {choices.map(each => (
            <CompatChoice
              key={each}
              choice={each}
              checked={each === choice}
              onChoose={() => setChosen(each)}
            />
          ))}
        </fieldset>
      )}
    </Dialog>
  )
}

interface ChoiceProps {
  choice: Choice
  checked: boolean
  onChoose(): void
}

function CompatChoice({ choice, checked, onChoose }: ChoiceProps) {
  const translate = useTranslate()
  const tip = TIPS[choice]
  return (
    <div className="memo-compat-choice">
      {/* Also pressed while it is chosen already, it counts: the choice made for the person changes with the answer. */}
      <Checkbox
        type="radio"
        name="memo-compat-choice"
        checked={checked}
        onChange={onChoose}
        onClick={onChoose}
      >
        {translate(LABELS[choice], PRODUCT)}
      </Checkbox>
      {tip && (
        <Popover
          label={translate(LABELS[choice], PRODUCT)}
          placement="top-end"
          trigger={<IconButton icon={Info} label={translate('memo.compat.tip.label')} />}
        >
          <p className="memo-compat-tip">{translate(tip, PRODUCT)}</p>
        </Popover>
      )}
    </div>
  )
}

const LABELS: Record<Choice, TextKey> = {
  continue: 'memo.compat.option.continue',
  upgrade: 'memo.compat.outdated.upgrade',
  current: 'memo.compat.option.current',
  all: 'memo.compat.option.all',
}

const TIPS: Partial<Record<Choice, TextKey>> = {
  continue: 'memo.compat.tip.continue',
  current: 'memo.compat.tip.current',
  all: 'memo.compat.tip.all',
}

function choicesFor(state: UpgradeAvailability['state']): Choice[] {
  if (state === 'no-update') return []
  if (state === 'checking') return ['continue']
  return Platform.isApp() ? ['continue', 'upgrade'] : ['continue', 'current', 'all']
}

function textsFor(
  state: UpgradeAvailability['state'],
  timedOut: boolean,
): Record<'title' | 'description', TextKey> {
  if (timedOut) {
    const host = Platform.isApp() ? 'app' : getDesktopShell() ? 'desktop' : 'web'
    return { title: 'memo.compat.timeout.title', description: `memo.compat.timeout.desc.${host}` }
  }
  if (state === 'no-update')
    return { title: 'memo.compat.unsupported.title', description: 'memo.compat.unsupported.desc' }
  const title = state === 'checking' ? 'memo.compat.checking.title' : 'memo.compat.outdated.title'
  return { title, description: 'memo.compat.outdated.desc' }
}

/** Counts the seconds down while it runs; 0 when it doesn't. */
function useCountdown(isRunning: boolean): number {
  const [seconds, setSeconds] = useState(COUNTDOWN)
  useEffect(() => {
    if (!isRunning) return
    const timer = setInterval(() => setSeconds(left => Math.max(0, left - 1)), 1000)
    return () => clearInterval(timer)
  }, [isRunning])
  return isRunning ? seconds : 0
}
