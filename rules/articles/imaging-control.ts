/*
 * Judges the codes billed for an imaging control by the other acts on the invoice. For each
 * control row, companions sorts the other acts into those whose label already includes the
 * control, those it may accompany, and radiology. Which of these groups are empty then decides
 * between a finding that voids the row, a warning and silence. The sorting reads French labels
 * with regular expressions, so it depends on their exact wording.
 */
import { distinctCodes, isFlatFeeOrSupplement, isOwnAct, isTechnicalAct } from '../acts.ts';
import { CONTRACEPTION_VISIT_CODES, codes } from '../codes.ts';
import { type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

interface ImagingControl {
  /**
   * Inserted in the messages as the subject of a sentence, so it needs its article.
   */
  text: string;
  /** Labels that already include this control. */
  included: RegExp;
  /** Labels that name this very kind of control. */
  named: RegExp;
  /**
   * When true, radiology acts aren't set apart, and an echography billed as its own act isn't
   * something the control may accompany.
   */
  byEchography: boolean;
}

/**
 * "avec ou sans échographie" counts as included, since the label covers the act either way. The
 * \p{L} lookarounds demand whole words, so "échographie comprise" matches but the plural
 * "comprises" doesn't.
 */
const ECHOGRAPHIC_CONTROL =
  /(?:sous|avec|avec ou sans|et) contr[ôo]le échographique|y compris[^()]*échographi|contr[ôo]le échographique éventuel compris|guidage échographique|échoguid|échographie(?: et[^,;()]*)? comprise?(?!\p{L})|(?<!\p{L})avec (?:ou sans )?échographie(?!\p{L})|fusion[^,;()]*échographi/iu;
const echographic: ImagingControl = {
  text: 'le contrôle échographique',
  included: ECHOGRAPHIC_CONTROL,
  named: ECHOGRAPHIC_CONTROL,
  byEchography: true,
};
const IMAGING_CONTROL_CODES: Record<string, ImagingControl> = {
  '8E25': echographic,
  NCM29: echographic,
  '8V95': {
    text: 'le contrôle radioscopique',
    included:
      /sous contr[ôo]le (?:ECG et\/ou )?radioscopique|guidage fluoroscopique|contr[ôo]le par fluoroscopie|(?:sous|avec) contr[ôo]le radiologique/iu,
    named: /radioscop|fluoroscop/i,
    byEchography: false,
  },
};
/**
 * Wording that names no technique; it counts as including either kind of control.
 */
const ANY_IMAGING_CONTROL = /contr[ôo]le par (?:d['’])?imagerie|imagerie m[ée]dicale de contr[ôo]le/iu;
/**
 * Overrides a match of the patterns above: a label with "échographie non comprise" doesn't include
 * the control.
 */
const NOT_INCLUDED =
  /(?<!\p{L})(?:échograph|radiolog|radioscop|fluoroscop|imagerie)\p{L}*(?: médicale)? non compris/iu;

const contraceptionVisits = codes(CONTRACEPTION_VISIT_CODES);

const says = (wording: RegExp) => (row: RuleRow) => wording.test(row.info?.d ?? '');
const isEchography = says(/^(?:examen )?[ée]chograph/i);
/**
 * Sections 1 and 5 of the chapter count whole, section 2 for its first sub-section alone.
 */
const isRadiologyAct = (row: RuleRow) =>
  isTechnicalAct(row) &&
  Boolean(row.info?.ch?.startsWith('Chapitre 8 - Imagerie')) &&
  (/^Section [15] - /.test(row.info?.se ?? '') ||
    (/^Section 2 - /.test(row.info?.se ?? '') && /^Sous-section 1 - /.test(row.info?.ss ?? '')));

/** An imaging control is billed only beside an act whose label does not already include it. */
export function imagingControl(acts: Act[], context: RuleContext): PointFinding[] {
  const byContraceptionRule = acts.some(({ code }) => contraceptionVisits.includes(code));
  // Shared by the rows of one call: if a control code is billed twice, the first row voids its
  // appliance rows and the second finds none left, so no appliance is reported twice.
  const cancelled = new Set<Act>();
  return acts.flatMap((act) => {
    const control = IMAGING_CONTROL_CODES[act.code];
    if (!control || (act.code === '8E25' && byContraceptionRule)) return [];
    const { including, candidates, radiology } = companions(acts, control);
    // The precise name is used if the labels concerned all name this kind of control; one with
    // general wording switches to the generic text. With no such act, every is true and the
    // precise name stays.
    const what = including.every(says(control.named)) ? control.text : 'le contrôle par imagerie';
    // An empty group joins to an empty string, which is falsy, so these serve both as message text
    // and as conditions.
    const [included, possible] = [including, candidates].map((list) => distinctCodes(list).join(', '));

    // Voids the row when every act left to accompany already includes the control. One candidate
    // or one radiology act is enough to move on to the milder branches below.
    if (included && !possible && !radiology.length) {
      // The appliance code is the control code followed by X, 8E25X for 8E25, and it falls with
      // the control.
      const appliances = acts
        .filter(({ code }) => code === `${act.code}X`)
        .filter((row) => !cancelled.has(row));
      for (const appliance of appliances) cancelled.add(appliance);
      return [
        ...tell(
          [act],
          `{code} : non applicable — ${what} fait déjà partie de ${included}, et aucun autre acte de la séance ne peut être celui que {code} accompagne (libellé de {code} ; Art. 9 : aucune prestation ne peut être cumulée avec une prestation dont elle fait partie intégrante).`,
          context,
          { voids: 'row' },
        ),
        ...tell(
          appliances,
          `{code} : location d'appareil de ${act.code}, non applicable ici — elle tombe avec ${act.code} (libellé de ${act.code} ; Art. 9).`,
          context,
          { voids: 'row' },
        ),
      ];
    }
    if (included && possible) {
      const message = `{code} : ne peut pas accompagner ${included} (${what} fait déjà partie de l'acte) — admis seulement s'il accompagne ${possible} (libellé de {code} ; Art. 9).`;
      return tell([act], message, context, { sev: 'warning' });
    }
    // A candidate without any including act justifies the control. If there is no radiology
    // either, the invoice offers nothing to judge by and the row passes.
    if (possible || !radiology.length) return [];
    const alsoIncluded = included ? `${included} (${what} fait déjà partie de l'acte) ni pour ` : '';
    const message = `{code} : non applicable pour ${alsoIncluded}un acte de radiologie ({others}) — admis seulement pour le contrôle radioscopique d'un acte chirurgical ou analogue qui ne figure pas sur ce mémoire (libellé de {code}).`;
    return tell([act], message, context, { sev: 'warning' }, { others: radiology });
  });
}

/** The other acts: those that include the control, those that it may accompany, and radiology. */
function companions(acts: Act[], { included, byEchography }: ImagingControl) {
  // Control codes are left out, so two controls on one invoice can't justify each other.
  const others = acts.filter(
    (act) => act.info && !(act.code in IMAGING_CONTROL_CODES) && !isFlatFeeOrSupplement(act),
  );
  // The order matters: radiology is taken out first, then the acts that include the control, and
  // the candidates come from what remains, so no act falls in two groups.
  const radiology = byEchography ? [] : others.filter(isRadiologyAct);
  const including = others.filter(
    (act) =>
      isOwnAct(act) &&
      !radiology.includes(act) &&
      !says(NOT_INCLUDED)(act) &&
      (says(included)(act) || says(ANY_IMAGING_CONTROL)(act)),
  );
  // A technical act refused above by isOwnAct or by a "non compris" label can still be a
  // candidate.
  const candidates = others.filter(
    (act) =>
      isTechnicalAct(act) &&
      !including.includes(act) &&
      !radiology.includes(act) &&
      !(byEchography && isEchography(act)),
  );
  return { including, candidates, radiology };
}
