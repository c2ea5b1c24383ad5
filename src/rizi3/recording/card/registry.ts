/** What all meeting cards of this page share, by card id. */
export const MeetingCardRegistry = {
  /** Cards that begin to record as soon as they are shown: the host wants it, or they had no id when they were started. */
  pendingAutoStart: new Set<string>(),
  /** Cards whose summary the user has asked for by hand. */
  recoveryManualAttempted: new Set<string>(),
  /** The recording whose failed summary the user no longer wants to hear of. */
  dismissedSummaryRecoveryDir: new Map<string, string>(),
}
