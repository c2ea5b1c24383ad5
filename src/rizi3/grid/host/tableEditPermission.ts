import { create } from 'zustand'

/** Whether the user may edit a table, as its socket last said. A table that is missing here is unknown. */
const usePermissions = create<Readonly<Record<string, boolean | undefined>>>(() => ({}))

export function setTableEditPermission(tableId: string, canEdit: boolean | undefined): void {
  usePermissions.setState({ [tableId]: canEdit })
}

export function useTableEditPermission(tableId: string): boolean | undefined {
  return usePermissions(permissions => permissions[tableId])
}
