import { parseMoment } from '#shared/dates.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** A postponed document isn't offered again for a day. */
export const isPostponed = ({ postponed_at }: { postponed_at: string | null }): boolean =>
  postponed_at !== null && Date.now() - Number(parseMoment(postponed_at)) < DAY_MS;
