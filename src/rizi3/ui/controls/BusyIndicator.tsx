import { useTranslate } from '../../shell/i18n.ts'
import { addStyles } from '../styleRoot.ts'
import busyStyles from './BusyIndicator.css?inline'

addStyles(busyStyles)

/** Stands where something is still loading. It shows itself only when that takes a moment. */
export function BusyIndicator() {
  const translate = useTranslate()
  return (
    <div className="richkit-busy" aria-busy="true">
      <progress aria-label={translate('common.loading.label')} />
    </div>
  )
}
