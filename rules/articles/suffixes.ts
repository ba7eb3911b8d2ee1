import { suffixMultipliers } from '#shared/billing/codes/suffixes.ts';
import {
  admittedSuffixes,
  bilateralWording,
  isApplianceFlatFee,
  isDental,
  isMainTechnicalAct,
  MAJORATION_SUFFIXES,
  ROLE_SUFFIXES,
} from '../acts.ts';
import { type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext } from '../types.ts';

/** Letters for which the nomenclature publishes no list of codes, and what each stands for. */
const SUFFIX_ARTICLE_TEXT: Record<string, string> = {
  P: "l'assistance opératoire de l'article 11",
  A: "l'anesthésie de l'article 12 (médecin spécialiste en anesthésie-réanimation)",
  V: "la majoration d'âge de l'article 12 (>75 ans ou <14 ans, avec le suffixe A)",
  B: "l'opération bilatérale de l'article 9",
};

/** Each suffix letter must be one that the code admits. */
export function suffixesAdmitted(acts: Act[], context: RuleContext): PointFinding[] {
  return acts.flatMap((act) =>
    act.suffixes
      .filter((letter) => letter in suffixMultipliers && act.info && !admittedSuffixes(act).includes(letter))
      .filter((letter) => !isJudgedElsewhere(act, letter))
      .flatMap((letter) => {
        const article = SUFFIX_ARTICLE_TEXT[letter];
        return article && isMainTechnicalAct(act) && !(letter === 'B' && isDental(act))
          ? tell(
              [act],
              `Suffixe '${letter}' absent de la liste des suffixes admis pour {code}. Le Livre bleu ne publie pas cette liste par code : vérifier que l'acte relève bien de ${article} avant de rectifier le mémoire.`,
              context,
              { sev: 'warning' },
            )
          : tell([act], `Suffixe '${letter}' non autorisé pour {code}.`, context);
      }),
  );
}

/** The rules of the appliance flat fees and of bilateral labels say more precisely what is wrong. */
function isJudgedElsewhere(act: Act, letter: string): boolean {
  if (isApplianceFlatFee(act) && [...MAJORATION_SUFFIXES, ...ROLE_SUFFIXES].includes(letter)) return true;
  return letter === 'B' && bilateralWording(act) !== null;
}
