/*
 * Turns the raw values of a log entry into the words and figures that the table and the dialog
 * show. Number formatters are built together for one locale, while the label functions take the
 * caller's `t`. The label tables hold keys with their French text and are translated only when a
 * label is asked for.
 */
import type { TFunction } from 'i18next';
import { PROVIDER_LABEL } from '#shared/ai/providers.ts';
import type { AiLogSummary, AiUsage } from '#shared/ai/usage-log.ts';
import { parseJson } from '#shared/json.ts';
import { writeNumber } from '#shared/numbers.ts';
import { numberLocale } from '../../data/numbers.ts';
import { text } from '../../data/text.ts';

/**
 * In dollars. It equals one unit of the fourth decimal, the last one printed, so smaller amounts
 * would otherwise round to zero or up to this value.
 */
const LEAST_PRICE = 0.0001;

/** Numbers, prices and durations as the interface language writes them. */
export function formatsOf(locale = numberLocale()) {
  // `least` and `most` are decimal places. `writeNumber` takes them in the opposite order, most
  // first.
  const number = (value: number, least = 0, most = 0) => writeNumber(value, locale, most, least);
  return {
    count: (value: number) => number(value),
    price(usd: number, isExact: boolean) {
      const about = isExact ? '' : '≈ ';
      // Zero is excluded and prints as $0.00, because a free call is not a tiny price.
      if (usd > 0 && usd < LEAST_PRICE) return `${about}< $${number(LEAST_PRICE, 0, 4)}`;
      // Two to four decimals: 0.5 becomes $0.50, and 0.0123 keeps its four.
      return `${about}$${number(usd, 2, 4)}`;
    },
    duration(ms: number) {
      const seconds = ms / 1000;
      if (seconds < 60) return `${number(seconds, 0, 1)} s`;
      // Rounding comes before the split into minutes. 119.9 s becomes 120 and then 2 min 0 s;
      // splitting first could leave 60 in the seconds.
      const whole = Math.round(seconds);
      return `${Math.floor(whole / 60)} min ${whole % 60} s`;
    },
    tokens: (usage: AiUsage | null) => (usage ? `${number(usage.input)} / ${number(usage.output)}` : '—'),
  };
}

const places: Record<string, ReturnType<typeof text>> = {
  speechmatics: text('aiDictation.log.places.speechmatics', 'Écoute'),
  key: text('aiDictation.log.places.key', 'Essai d’une clé'),
  model: text('aiDictation.log.places.model', 'Essai d’un modèle'),
  models: text('aiDictation.log.places.models', 'Liste des modèles'),
  latest: text('aiDictation.log.places.latest', 'Modèle le plus récent'),
};

export function placeText(t: TFunction, { kind, place }: Pick<AiLogSummary, 'kind' | 'place'>): string {
  // For a fill, `place` is already the text to show and is not looked up.
  if (kind === 'fill') return place || '—';
  // For `speechmatics` the kind itself is the key, whatever `place` says. Other kinds go by
  // `place`, or by the kind if there is none, and a key without a label is printed as it is.
  const named = places[kind === 'speechmatics' ? kind : (place ?? kind)];
  return named ? t(named.key, named.french) : (place ?? kind);
}

export function modelText(
  t: TFunction,
  { provider, model }: Pick<AiLogSummary, 'provider' | 'model'>,
): string {
  const service = provider === 'speechmatics' ? 'Speechmatics' : PROVIDER_LABEL[provider];
  // When the latest model was asked for, the one it resolved to follows the arrow, or a dash if
  // none is known.
  const used =
    model.asked === 'latest'
      ? `${t('aiDictation.settings.latest', 'Le plus récent')} → ${model.used ?? '—'}`
      : model.used;
  return used ? `${used} · ${service}` : service;
}

const statuses: Record<AiLogSummary['status'], ReturnType<typeof text>> = {
  ok: text('aiDictation.log.status.ok', 'Réussi'),
  error: text('aiDictation.log.status.error', 'Échec'),
  stopped: text('aiDictation.log.status.stopped', 'Arrêté'),
  timeout: text('aiDictation.log.status.timeout', 'Trop long'),
};

export const statusText = (t: TFunction, status: AiLogSummary['status']): string =>
  t(statuses[status].key, statuses[status].french);

/** JSON with an indent, and any other text as it is. */
export function prettyText(value: unknown): string {
  // A string that parses is indented like an object. If parsing yields null or undefined, the
  // original string is kept, and a missing value or empty text ends as a dash.
  const read = typeof value === 'string' ? (parseJson(value) ?? value) : (value ?? '');
  return (typeof read === 'string' ? read : JSON.stringify(read, null, 2)) || '—';
}
