/*
 * Checks suffix E on acts that admit it, in urology, bronchofibroscopy and gastro-enterology. A
 * urology act whose label points to open surgery is refused at once; the rest are judged by the
 * patient's age.
 */
import { GENERAL_MEDICINE, HGE_SECTION, isMedical, isUrology } from '../acts.ts';
import { type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';
import { isAge } from '../wording.ts';

/** Majoration E pays endoscopies of young children: in urology and pneumology, and in gastro-enterology. */
export function childMajoration(acts: Act[], context: RuleContext): PointFinding[] {
  return acts.filter(isConcerned).flatMap((act) => {
    const wording = isUrology(act) ? openApproach(act) : null;
    if (wording) {
      const message =
        "{code}E : acte non endoscopique (« {wording} ») — la majoration E est réservée aux actes d'endoscopie en urologie (Art. 8 al. 2).";
      return tell([act], message, context, {}, { wording });
    }
    // The limit is exclusive: a patient of 14 is refused in urology and one of 13 passes; in
    // gastro-enterology 6 is refused and 5 passes.
    const [limit, domain] = isGastroenterology(act) ? [6, 'gastro-entérologie'] : [14, 'uro/pneumo'];
    const { age } = context;
    if (!isAge(age)) {
      const message = `{code}E : âge patient non renseigné (Art. 8 al. 2 exige <${limit} ans pour ${domain}).`;
      return tell([act], message, context, { sev: 'warning' });
    }
    const message = `{code}E : patient {age} — E exige <${limit} ans (${domain}) (Art. 8 al. 2).`;
    return tell(age >= limit ? [act] : [], message, context);
  });
}

const isGastroenterology = ({ info }: RuleRow) => info?.ch === GENERAL_MEDICINE && info.se === HGE_SECTION;
const isBronchofibroscopy = ({ info }: RuleRow) =>
  info?.ch === GENERAL_MEDICINE &&
  info.se === 'Section 4 - Pneumologie' &&
  info.ss === 'Sous-section 2 - Bronchofibroscopie';

function isConcerned(act: Act): boolean {
  return (
    act.suffixes.includes('E') &&
    isMedical(act) &&
    Boolean(act.info?.as?.includes('E')) &&
    (isUrology(act) || isBronchofibroscopy(act) || isGastroenterology(act))
  );
}

/**
 * The letter lookarounds replace \b, which treats accented letters as word breaks, so that
 * "périnéale" ends correctly.
 */
const OPEN_APPROACH =
  /(?<!\p{L})(?:par laparotomie|par lombotomie|abord direct|abord ouvert|abord scrotal|par voie (?:ouverte|directe|scrotale|inguinale|vaginale|transrectale|périnéale))(?!\p{L})/iu;
/**
 * The lookbehind keeps "microscope" from passing as an endoscopy, while "cystoscopie" still
 * matches. One endoscopic word outweighs any open approach in the label.
 */
const ENDOSCOPIC = /(?<!micro)scop|transur[ée]t[ée]?ral|percutan/i;

/** Returns the label's words that indicate open surgery, unless it also names an endoscopy. */
function openApproach({ info }: RuleRow): string | null {
  const label = info?.d ?? '';
  return ENDOSCOPIC.test(label) ? null : (OPEN_APPROACH.exec(label)?.[0] ?? null);
}
