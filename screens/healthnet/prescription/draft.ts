import type { HealthNetConfig, PrescribedAct } from '#shared/healthnet/config.ts';
import type { Accident, OrdonnanceRecord } from '#shared/healthnet/records.ts';

/** A prescription as it is being typed. */
export interface Draft {
  date: string | null;
  /** Code and name in one text, as the suggestions have them. */
  prescriber: string;
  prescriberAddress: string;
  type: 'TI' | 'TP';
  pathologies: string[];
  actes: PrescribedAct[];
  accident: Accident | null;
}

export function draftOf(ordonnance: OrdonnanceRecord, { initialPlan }: HealthNetConfig): Draft {
  const { date, prescriberCode, prescriberName, prescriberAddress, type, pathologies, actes, accident } =
    ordonnance;
  return {
    date,
    prescriber: prescriberText(prescriberCode, prescriberName),
    prescriberAddress,
    type: type ?? 'TI',
    pathologies,
    actes: actes.length ? actes : [...initialPlan],
    accident,
  };
}

export const prescriberText = (code: string, name: string): string => [code, name].filter(Boolean).join(' ');

/** The fields as the back end takes them. */
export function fieldsOfDraft({ prescriber, ...draft }: Draft) {
  const [, code = '', name = ''] = /^\s*([\d\s-]*)(.*)$/.exec(prescriber) ?? [];
  return { ...draft, prescriberCode: code.replace(/\D/g, ''), prescriberName: name.trim() };
}
