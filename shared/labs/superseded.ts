interface Delivered {
  regibox_lab: string | null;
  regibox_reference: string | null;
  regibox_examination_status: string | null;
}

/**
 * Once a lab result is complete, its other deliveries are no longer listed. The files come newest first. Each
 * laboratory numbers its own results, so a reference alone doesn't name one.
 */
export function withoutSuperseded<File extends Delivered>(files: readonly File[]): File[] {
  const keyOf = (file: File) => JSON.stringify([file.regibox_lab, file.regibox_reference]);
  const complete = new Map<string, File>();
  for (const file of files.toReversed())
    if (file.regibox_reference && file.regibox_examination_status === 'Complet')
      complete.set(keyOf(file), file);
  return files.filter((file) => (complete.get(keyOf(file)) ?? file) === file);
}
