import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { PublicGridView } from './PublicGridView.tsx'

/** The page of a public database. */
export default function PublicGridPage() {
  const { documentId = '' } = useHostProps() ?? {}
  return (
    <main className="database-page">
      <div className="database-page-public">
        <PublicGridView tableId={documentId} standalone />
      </div>
    </main>
  )
}
