/*
 * Describes the form for glasses and contact lenses, whose field names are dotted paths into a
 * single JSON object. `unpack` reads that object from the column `data`, and `write` nests the
 * flat names again before storing it. The page looks values up by the same paths, so a renamed
 * field must be renamed there too.
 */
import { type Text, text } from '../../../screen-text.ts';
import { nested } from '../../forms/field-values.ts';
import { expiry, flag, line } from '../../forms/fields.ts';
import type { Field, FormDef } from '../../forms/form-def.ts';
import { accident, prescribedOn, remarks } from '../../forms/prescription-fields.ts';
import { objectOf } from '../../pages/values.ts';

/**
 * The order matters: `eye` takes the first three for contact lenses, which drops `prisme` because
 * it is last. The keys are also the last step of each stored path, such as
 * `lunettes.deLoin.od.sphere`.
 */
const values = Object.entries({
  sphere: text('aidesVisuellesModal.sphere', 'Sphère'),
  cylindre: text('aidesVisuellesModal.cylindre', 'Cylindre'),
  axe: text('aidesVisuellesModal.axe', 'Axe'),
  prisme: text('aidesVisuellesModal.prisme', 'Prisme'),
});

/** One row of optical values. Contact lenses have no prism. */
const eye = (path: string, heading: Text, share: 3 | 4): Field[] =>
  values
    .slice(0, share)
    .map(([name, label], at) => line(`${path}.${name}`, label, { share, heading: at ? undefined : heading }));

const vertex = text('aidesVisuellesModal.vd', 'VD (mm)');
const indication = text('aidesVisuellesModal.indication', 'Indication médicale');

/**
 * Fields appear in this order. `eye` puts its heading on the first value of a row only, and the
 * accident fields do the same with theirs: the first is copied with a heading, the rest follow
 * unchanged.
 */
export const form: FormDef = {
  fields: [
    ...eye('lunettes.deLoin.od', text('aidesVisuellesModal.farRight', 'Lunettes, de loin : OD'), 4),
    ...eye('lunettes.deLoin.og', text('aidesVisuellesModal.farLeft', 'Lunettes, de loin : OG'), 4),
    ...eye('lunettes.dePres.od', text('aidesVisuellesModal.nearRight', 'Lunettes, de près : OD'), 4),
    ...eye('lunettes.dePres.og', text('aidesVisuellesModal.nearLeft', 'Lunettes, de près : OG'), 4),
    line('lunettes.additionDePres', text('aidesVisuellesModal.addition', 'Addition de près'), {
      heading: text('aidesVisuellesModal.glasses', 'Montures et verres'),
      isHalf: true,
    }),
    line('lunettes.vd', vertex),
    line('lunettes.montures', text('aidesVisuellesModal.montures', 'Montures'), { isHalf: true }),
    line('lunettes.verres', text('aidesVisuellesModal.verres', 'Verres')),
    flag('lunettes.foyerVariable', text('aidesVisuellesModal.foyerVariable', 'Foyer variable'), {
      isHalf: true,
    }),
    flag('lunettes.bifocal', text('aidesVisuellesModal.bifocal', 'Bifocal')),
    flag('lunettes.combine', text('aidesVisuellesModal.combine', 'Combiné'), { isHalf: true }),
    flag('lunettes.teinte', text('aidesVisuellesModal.teinte', 'Teinte')),
    line('lunettes.indicationMedicale', indication),
    ...eye('lentilles.od', text('aidesVisuellesModal.lensRight', 'Lentilles : OD'), 3),
    ...eye('lentilles.og', text('aidesVisuellesModal.lensLeft', 'Lentilles : OG'), 3),
    line('lentilles.vd', vertex, { isHalf: true }),
    line('lentilles.indicationMedicale', indication),
    { ...accident[0]!, heading: text('aidesVisuellesModal.prescription', 'Ordonnance') },
    ...accident.slice(1),
    remarks('remarque'),
    { ...prescribedOn, isHalf: true },
    expiry,
  ],
  unpack: (row) => objectOf(row.data),
  // The expiry is taken out before the rest becomes JSON, as the page reads it from the column
  // `date_expiration` and not from `data`.
  write: ({ dateExpiration: _, ...content }) => ({ data: JSON.stringify(nested(content)) }),
};
