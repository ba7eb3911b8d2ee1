/** The dental programs in which the open patient can be shown, in the order of the settings page and of the icons. */
export const imagingPrograms = {
  dbswin: { label: 'DBSWIN', icon: 'IconDental' },
  sidexis: { label: 'Sidexis', icon: 'IconRadioactive' },
  vistasoft: { label: 'VistaSoft', icon: 'IconCamera' },
  dswin: { label: 'DS-Win', icon: 'IconUserSearch' },
} as const;
export type ImagingProgram = keyof typeof imagingPrograms;
export const imagingProgramKeys = Object.keys(imagingPrograms) as ImagingProgram[];

export type ImagingLinkError =
  | 'not-configured'
  | 'sifiledb-not-found'
  | 'mailbox-not-found'
  | 'no-birthdate'
  | 'mailbox-write-failed'
  | 'sidexis-start-failed'
  | 'vdds-ini-not-found'
  | 'bvs-not-found'
  | 'import-exe-not-found'
  | 'import-start-failed'
  | 'import-failed'
  | 'no-name'
  | 'dswin-not-found'
  | 'dswin-start-failed';

export interface ImagingLinkFailure {
  ok: false;
  errorCode: ImagingLinkError;
  detail?: string;
}
export type ImagingLinkResult =
  | {
      ok: true;
      /** How DS-Win was found. Its search waits for the text on the clipboard. */
      state?: 'focused' | 'hidden' | 'not-focused' | 'started';
    }
  | ImagingLinkFailure;

/** The form that DS-Win's patient search takes: "Muller,E". */
export const dswinSearchText = (surname: string, name: string): string =>
  [surname.trim(), name.trim().slice(0, 1)].filter(Boolean).join(',');
