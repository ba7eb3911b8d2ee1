interface PrescribedCourse {
  /** How many sessions it allows. */
  total: number;
  sessions: readonly { acte: string; consultationId: number | null }[];
}

/** "ZK10 3 / 8" for each consultation that was a treatment of a prescribed course. */
export function healthnetSessionLabels({
  ordonnances,
}: {
  ordonnances: readonly PrescribedCourse[];
}): Map<number, string> {
  const labels = new Map<number, string>();
  for (const { sessions, total } of ordonnances) {
    for (const [index, { acte, consultationId }] of sessions.entries()) {
      if (consultationId) labels.set(consultationId, `${acte} ${index + 1} / ${total}`);
    }
  }
  return labels;
}
