/*
 * Prefills a new prescription from the patient's earlier ones. Prescriber, accident and
 * pathologies carry over, while the type is worked out from the courses so far and in turn picks
 * the plan of acts. Without a previous record the result is an empty 'TI' with the initial plan.
 */
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { hasTitle } from '#shared/healthnet/course-state.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';

export type OrdonnanceDraft = Pick<
  OrdonnanceRecord,
  'type' | 'prescriberCode' | 'prescriberName' | 'prescriberAddress' | 'pathologies' | 'actes' | 'accident'
>;

/** What a new prescription takes over from the one before. */
export function buildOrdonnanceDraft(
  previous: OrdonnanceRecord | undefined,
  ofPatient: readonly OrdonnanceRecord[],
  config: HealthNetConfig,
  keepsActs = false,
): OrdonnanceDraft {
  const type = previous ? typeAfter(previous, ofPatient, config) : 'TI';
  const plan = type === 'TP' ? config.extensionPlan : config.initialPlan;
  // With keepsActs the previous type and acts win over the computed ones. Otherwise each act is
  // copied, so that editing the draft can't change the shared plan in the config.
  return {
    prescriberCode: previous?.prescriberCode ?? '',
    prescriberName: previous?.prescriberName ?? '',
    prescriberAddress: previous?.prescriberAddress ?? '',
    accident: previous?.accident ?? null,
    pathologies: previous?.pathologies ?? [],
    ...(previous && keepsActs
      ? { type: previous.type, actes: previous.actes }
      : { type, actes: plan.map((act) => ({ ...act })) }),
  };
}

/** An authorised treatment is extended as often as its pathology allows; then a new one begins. */
function typeAfter(
  previous: OrdonnanceRecord,
  ofPatient: readonly OrdonnanceRecord[],
  { twoExtensionPathologies }: HealthNetConfig,
): 'TI' | 'TP' {
  // Without a title nothing was authorised that could be extended, so the type stays as it was.
  if (!hasTitle(previous)) return previous.type ?? 'TI';
  const isSame = ({ pathologies }: OrdonnanceRecord) =>
    pathologies.some((pathology) => previous.pathologies.includes(pathology));
  // The newest first.
  const treatment = ofPatient.filter((course) => hasTitle(course) && isSame(course));
  // Relies on ofPatient being sorted newest first: the first 'TI' found is then the start of the
  // current treatment. For TP, TP, TI it is at index 2, which makes two extensions, so the next
  // one is a 'TI' even where two are allowed.
  const start = treatment.findIndex(({ type }) => type === 'TI');
  const extensions = (start < 0 ? treatment : treatment.slice(0, start)).length;
  const allowsTwo = previous.pathologies.some((pathology) => twoExtensionPathologies.includes(pathology));
  return extensions < (allowsTwo ? 2 : 1) ? 'TP' : 'TI';
}
