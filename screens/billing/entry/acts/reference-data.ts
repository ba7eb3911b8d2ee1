/*
 * Loads what act entry needs from the server: the tables behind the prices, and the suggestions
 * for the code field. `usePricing` joins three answers into one object, which exists only once all
 * three are there. `useShortcuts` brings frequent invoices and stored templates into the one shape
 * that the code field takes. Both memoise their result, so that memos depending on it aren't
 * computed anew at each render.
 */
import { useMemo } from 'react';
import { type CnsCodeTable, findCnsCode } from '#shared/billing/codes/cns-codes.ts';
import { fastTextOf, readTemplateCodes } from '#shared/billing/fast-text.ts';
import { hasSurcharge, type Pricing } from '#shared/billing/pricing.ts';
import { cachedForGood, useAnswer } from '../../../data/operations.ts';
import type { Completion } from './code-field.tsx';

/**
 * The tables that prices are computed from. When a refetch fails, they stay as they were and `error` is set, so that
 * no act loses its price.
 */
export function usePricing(insurance: string | null | undefined) {
  const codes = useAnswer('fetch-cns-codes-indexed-by-code-data', {}, cachedForGood);
  const indexes = useAnswer('get-cns-indexes', {}, cachedForGood);
  const settings = useAnswer('get-billing-settings', {}, cachedForGood);
  // Undefined until the settings are there. The check below compares with undefined, because false
  // is a valid answer and must still give a pricing.
  const surcharge = settings.data && hasSurcharge(settings.data.nonCnsInsuranceSurcharge, insurance);
  const pricing = useMemo<Pricing | undefined>(
    () =>
      codes.data && indexes.data && surcharge !== undefined
        ? { codes: codes.data, indexes: indexes.data, surcharge }
        : undefined,
    [codes.data, indexes.data, surcharge],
  );
  const reads = [codes, indexes, settings];
  const failed = reads.filter(({ error }) => error);
  return {
    pricing,
    settings: settings.data,
    error: failed[0]?.error ?? null,
    // Asks again only for what failed; the other answers are kept.
    retry: () => failed.map(({ refetch }) => refetch()),
    isRetrying: reads.some(({ isFetching }) => isFetching),
  };
}

export interface Shortcuts {
  /** The acts of the most frequent invoices, as fast texts. */
  frequent: readonly string[];
  templates: readonly Completion[];
  /** Both lists, as the code field suggests them. */
  all: readonly Completion[];
}

export function useShortcuts(): Shortcuts {
  const codes = useAnswer('fetch-cns-codes-indexed-by-code-data', {}, cachedForGood).data;
  const frequent = useAnswer('get-top-codes', {}).data;
  const stored = useAnswer('get-cns-codes-templates', {}).data;
  return useMemo(() => {
    // A template whose codes give an empty fast text is left out, as choosing it would enter
    // nothing.
    const templates = (stored ?? [])
      .map(({ name, codes }) => ({ label: name, text: fastTextOf(readTemplateCodes(codes)) }))
      .filter(({ text }) => text);
    // Until the code table arrives, the labels are bare codes. They are made again once it is
    // there, as `codes` is a dependency.
    const often = (frequent ?? []).map((text) => ({
      text,
      label: actNames(text, codes ?? {}),
      hasSuffixes: text.includes('*'),
    }));
    return { frequent: frequent ?? [], templates, all: [...often, ...templates] };
  }, [frequent, stored, codes]);
}

/**
 * Names each act once, without its suffixes: "C1*D+C1+V2" gives C1 and V2, joined by " + ". A code
 * that the table doesn't have stands for itself.
 */
const actNames = (fastText: string, codes: CnsCodeTable): string =>
  [...new Set(fastText.split('+').map((act) => act.split('*')[0]!))]
    .map((code) => findCnsCode(codes, code)?.desc ?? code)
    .join(' + ');
