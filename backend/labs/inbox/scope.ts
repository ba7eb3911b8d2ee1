/** Where a delivery was collected. */
export interface RegiboxScope {
  origin: string;
  /** The origin of the folder in which the files lay. */
  base: string;
  /** The sender named no origin, so the folder stands in for it until a later delivery does. */
  provisional: boolean;
}

/** Equal folders give equal origins, however their paths are spelt. */
export const originOfPath = (path: string | null | undefined): string =>
  `folder:${(path ?? '').normalize().toLowerCase().split(/[/\\]/).filter(Boolean).join('/')}`;

export const collectedScope = (folder: string | null, origin: string | null): RegiboxScope => ({
  origin: originOfPath(origin ?? folder),
  base: originOfPath(folder),
  provisional: !origin,
});

export const importScope = (folder: string | null | undefined, patientId: number | null): RegiboxScope => ({
  origin: `import:${originOfPath(folder)}:${patientId ?? ''}`,
  base: '',
  provisional: false,
});

export const isImportOrigin = (origin: string | null): boolean => origin?.startsWith('import:') === true;

export const stemOf = (fileName: string): string => fileName.replace(/\.[^.]*$/, '');
