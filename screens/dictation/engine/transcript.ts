/** Words of one speaker, up to the end of a sentence. */
export interface Segment {
  text: string;
  /** The service's label, such as "S1". */
  speaker: string;
}

/** A word or mark as the speech service reports it. */
export interface SpeechResult {
  attaches_to?: 'next' | 'previous' | 'none' | 'both';
  alternatives?: { content: string; speaker?: string }[];
  /** In seconds of the session's sound. */
  end_time?: number;
}

const isWhole = ({ text }: Segment) => /[.?!…。？！]$/.test(text);

/** Continues the last sentence, and begins a new segment after it or when somebody else speaks. */
export function withResults(
  segments: readonly Segment[],
  results: readonly SpeechResult[],
  delimiter = ' ',
): Segment[] {
  const all = [...segments];
  let isAttached = false;
  for (const { alternatives: [best] = [], attaches_to: attachesTo = 'none' } of results) {
    if (!best?.content) continue;
    const last = all.at(-1);
    const speaker = best.speaker ?? '';
    const isMark = ['previous', 'both'].includes(attachesTo);
    if (last && (isMark || (last.speaker === speaker && !isWhole(last)))) {
      const gap = isMark || isAttached ? '' : delimiter;
      all[all.length - 1] = { ...last, text: last.text + gap + best.content };
    } else all.push({ text: best.content, speaker });
    isAttached = ['next', 'both'].includes(attachesTo);
  }
  return all;
}

/** The final words with those that the service may still change. */
export function withPartial(segments: readonly Segment[], [next, ...rest]: readonly Segment[]): Segment[] {
  if (!next) return [...segments];
  const last = segments.at(-1);
  if (!last || isWhole(last) || last.speaker !== next.speaker) return [...segments, next, ...rest];
  return [...segments.slice(0, -1), { ...last, text: `${last.text} ${next.text}` }, ...rest];
}

/** The number in a speaker's label; 1 for a label without one. */
export const speakerNumber = ({ speaker }: Segment): number => Number(/\d+/.exec(speaker)?.[0] ?? 1);

/** The transcript as a language model reads it: a line for each sentence, and the speaker where it changes. */
export const transcriptText = (segments: readonly Segment[]): string =>
  segments
    .map(({ text, speaker }, index) =>
      speaker && speaker !== segments[index - 1]?.speaker ? `${speaker}: ${text}` : text,
    )
    .join('\n');
