/**
 * Everything that an interface for tables, or a host, may use of the engine. The engine's own files import each other.
 */
export type { NewField } from './actions/fieldActions.ts'
export { wrapFieldActions } from './actions/viewFieldActions.ts'
export type { WriteActions } from './actions/writeActions.ts'
export { hasDisplayValue, sortTextOf, toDisplayValue, toStoredValue, valueToText } from './displayText.ts'
export { ensureFieldRefs, fieldImpl, fieldRefs, subscribeFieldRefs } from './fieldRefs.ts'
export { getGridTable, type RowTimeline, type RowTimelineEntry } from './flush/gridApi.ts'
export { withFormulas } from './formula/withFormulas.ts'
export { startDevMemoryWatch } from './heapWatch.ts'
export { getGridCacheKey } from './identity/accountKey.ts'
export type { GridTableNodeAttrs } from './identity/exportNodes.ts'
export { type RowInitMode, readRowInitMode, resolveRowInitMode } from './identity/rowInitMode.ts'
export {
  isGridCreatedHere,
  newGridLocalId,
  startTableIdentity,
  stopTableIdentity,
  subscribeTableIdentity,
} from './identity/tableIdentity.ts'
export { lookupTableId, rememberTableId, subscribeTableIds } from './identity/tableIds.ts'
export {
  ATTACHMENT_MAX_FILE_SIZE,
  ATTACHMENT_MAX_FILES,
  type AttachmentFileType,
  type AttachmentServices,
  attachmentOnline,
  attachments,
  attachmentType,
  type CellAddress,
  type GridAttachment,
  isAttachmentFileType,
  isAttachmentValue,
  safeAttachmentUrl,
} from './model/attachments.ts'
export { GRID_SOCKET_EVENTS, MAX_FIELDS } from './model/contract.ts'
export { dayOf, toEpochMs } from './model/dates.ts'
export { defaultViewId } from './model/defaultView.ts'
export type { FieldConfig, GridField, GridOption } from './model/field.ts'
export {
  creatableFieldTypes,
  describeGridSchema,
  type FieldTypeSpec,
  fieldOptions,
  hasSpec,
  initialFieldConfig,
  isDateType,
  isMomentType,
  isMultiValue,
  isReadonlyField,
  OPERATOR_NEEDS_VALUE,
  OPERATORS_BY_UIDT,
  specOf,
} from './model/fieldTypes.ts'
export { generateObjectId } from './model/ids.ts'
export { readDate } from './model/readDate.ts'
export { readNumber } from './model/readNumber.ts'
export { unwrapEnvelope } from './model/realtimeOp.ts'
export type { FieldChanges } from './model/request.ts'
export type { Cells, CellValue, GridRecord } from './model/row.ts'
export type {
  Direction,
  Filter,
  FilterCondition,
  FilterGroup,
  ViewColumn,
  ViewGroup,
  ViewPreference,
  ViewQuery,
  ViewSort,
  WireGrouping,
} from './model/view.ts'
export type { ViewConfigChanges, ViewIntent, ViewTarget } from './model/viewIntent.ts'
export { defaultColumns, mergeColumns, reorderColumns } from './query/columns.ts'
export { isFilterGroup } from './query/filterForms.ts'
export { isActiveCondition, listForm } from './query/matchFilter.ts'
export { sortRows } from './query/sortRows.ts'
export { groupsFromWire, wireGrouping } from './query/viewWrites.ts'
export {
  dispatchPresence,
  getPresence,
  resetPresence,
  resolveViewers,
  subscribePresence,
  subscribeViewers,
  type Viewer,
} from './realtime/presence.ts'
export {
  createSocketRealtime,
  type RealtimeConnection,
  type RealtimeHandlers,
  type RealtimeSocket,
  type RealtimeTarget,
} from './realtime/socketRealtime.ts'
export {
  createRecoverySource,
  type GridRecoverySource,
  type HostAnswer,
  type RecoveryRequest,
} from './recovery/recoverySource.ts'
export {
  configureGrid,
  type FieldImplementation,
  type GridRuntime,
  getRuntime,
  reportError,
  t,
} from './runtime.ts'
export { presetFromAddress } from './server/presetTable.ts'
export { handleGridMock, isGridMockPath } from './server/standaloneServer.ts'
export type { ExternalOp } from './session/externalMerge.ts'
export type { GridSession } from './session/gridSession.ts'
export {
  acquireGridSession,
  drainGridSessions,
  gridSessions,
  sendUnsentTables,
  wakeGridSessions,
} from './session/gridSessions.ts'
export { fromHostQueue, toHostQueueOps } from './session/hostQueue.ts'
export { DEFAULT_ROW_COUNT, openGridTable, type Unavailable } from './session/openGridTable.ts'
export { createTableHandle } from './session/tableHandle.ts'
export type { WireOp } from './session/wireOp.ts'
export type { GridSnapshot } from './store/gridStore.ts'
export { findRow } from './store/rowList.ts'
export { createViewStore, type ViewStore } from './store/viewStore.ts'
export { dumpGridTrace, gridTrace } from './trace.ts'
export { viewConfigPatch } from './views/configChanges.ts'
export { manageNow } from './views/manageView.ts'
export type { NativeOutcome } from './views/nativeOperations.ts'
export { isViewName } from './views/validateViewIntent.ts'
export type { ViewEntry } from './views/viewEntries.ts'
export { ViewDraftError } from './views/viewErrors.ts'
