/** What the updater of this computer does. Every window shows it. */
export type UpdateDownloadState =
  | { status: 'idle' }
  /** `progress` is in per cent. */
  | { status: 'downloading'; version: string; progress: number }
  | { status: 'verifying'; version: string; progress: 100 }
  /** It has passed its trial here, and waits for the user. */
  | { status: 'ready'; version: string }
  /** `isRestarting` once all windows have saved: what is typed now would be lost. */
  | { status: 'installing'; version: string; isRestarting?: true }
  | { status: 'failed'; failure: UpdateFailure };

export interface UpdateFailure {
  /**
   * "corrupt": the download isn't the published file. "verification": the release isn't signed by the maker, or failed
   * its trial on this computer. "install": it didn't start. "other": the download was cut, the disk is full, or
   * the program's folder can't be written.
   */
  kind: 'corrupt' | 'verification' | 'other' | 'install';
  /** Unknown while the list of releases can't be trusted. */
  version: string | null;
  reason: UpdateFailureReason;
  /** The system's own words, for "install" only. */
  message?: string;
}

export type UpdateFailureReason =
  'signature' | 'download' | 'size' | 'checksum' | 'content' | 'disk_full' | 'read_only' | 'trial' | 'start';
