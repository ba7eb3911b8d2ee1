/*
 * Turns the stored row of a compression prescription into garment lines, the one shape that both
 * the form and the printed page work with. `garmentLinesOf` looks into `body_parts`: a `lines`
 * array there means the current layout, and anything else is expanded by `olderLinesOf` from ticks
 * and shared columns. Both paths compare what they find with the tables of models and sides, which
 * also supply the form's options and the page's wording. A code that the tables don't know ends up
 * in the words of `codeLibelle`, where it stays readable.
 */
import { isObject } from '../../../json.ts';
import { type Text, text } from '../../../screen-text.ts';
import { objectOf } from '../../pages/values.ts';
import { joined } from '../../people.ts';

/**
 * Groups are compared with `===` against these constants, so a new model must use one of them and
 * not a text of its own with the same words.
 */
const lower = text('compressionModal.inferieur', 'Membre inférieur');
const upper = text('compressionModal.superieur', 'Membre supérieur');
const other = text('compressionModal.autresParties', 'Autres parties du corps');

/** The names are our wording. The CNS's numbers of the models weren't at hand, so none is printed. */
export const garmentModels: readonly { value: string; label: Text; group: Text; isPair?: true }[] = [
  { value: 'basJarret', label: text('compressionModal.basJarret', 'Bas jarret'), group: lower },
  { value: 'basCuisse', label: text('compressionModal.basCuisse', 'Bas cuisse'), group: lower },
  { value: 'hemiCollant', label: text('compressionModal.hemiCollant', 'Hémi-collant'), group: lower },
  { value: 'collant', label: text('compressionModal.collant', 'Collant'), group: lower, isPair: true },
  { value: 'manchon', label: text('compressionModal.manchon', 'Manchon'), group: upper },
  { value: 'mitaineGant', label: text('compressionModal.mitaineGant', 'Mitaine ou gant'), group: upper },
  { value: 'tete', label: text('compressionModal.tete', 'Tête'), group: other },
  { value: 'tronc', label: text('compressionModal.tronc', 'Tronc'), group: other },
];

/**
 * False for an empty or unknown model too, so a caller that means "has no side" must first check
 * that the model is known.
 */
export const hasSide = (model: unknown): boolean =>
  garmentModels.some(({ value, group }) => value === model && group !== other);

/**
 * The values double as the tick names of the older layout, and their order is the order in which
 * `olderLinesOf` puts the sides of a garment.
 */
export const sides = [
  { value: 'gauche', label: text('compressionModal.gauche', 'Gauche') },
  { value: 'droite', label: text('compressionModal.droite', 'Droite') },
  { value: 'bilateral', label: text('compressionModal.bilateral', 'Bilatéral') },
];

export const knits = [
  { value: 'circulaire', label: text('compressionModal.cirulaire', 'Circulaire') },
  { value: 'rectiligne', label: text('compressionModal.rectiligne', 'Rectiligne') },
];

export type GarmentLine = Record<string, unknown>;

/**
 * The garments of a row, in its current or its older layout. Throws if its JSON can't be read. No stored garment is
 * left out: what the tables above don't know is named in its code and label, and the form asks for a model and a side.
 */
export function garmentLinesOf(row: Readonly<Record<string, unknown>>): GarmentLine[] {
  // An empty `lines` array still counts as the current layout, so the older columns are then not
  // looked at.
  const parts = objectOf(row.body_parts);
  if (!Array.isArray(parts.lines)) return olderLinesOf(row, parts);
  return parts.lines.filter(isObject).map((line) => {
    // Model "x1" with side "gauche" gives ["x1", ""]. The blanks are filtered out below, so a
    // missing model or side isn't reported as an unknown code.
    const unknown = [
      isIn(garmentModels, line.model) ? '' : line.model,
      isIn(sides, line.side) ? '' : line.side,
    ];
    return naming(line, unknown.filter(Boolean));
  });
}

const isIn = (options: readonly { value: string }[], stored: unknown) =>
  options.some(({ value }) => value === stored);

/**
 * Returns a copy, which matters because `olderLinesOf` derives many lines from one `common`
 * object.
 */
const withLabel = (line: GarmentLine, words: string): GarmentLine => ({
  ...line,
  codeLibelle: joined(' – ', String(line.codeLibelle ?? ''), words),
});

const naming = (line: GarmentLine, unknown: unknown[]) =>
  unknown.length ? withLabel(line, `enregistré comme « ${unknown.join(', ')} »`) : line;

/**
 * Only the number 1 is a tick; `true` and "1" are not. Anything but an object has no ticks, so a
 * limb that is absent yields no lines.
 */
const flagsOf = (limb: unknown) => (isObject(limb) ? Object.keys(limb).filter((key) => limb[key] === 1) : []);

/** Older versions stored ticks for each limb, and the values that all garments shared in columns. */
function olderLinesOf(row: Readonly<Record<string, unknown>>, parts: Record<string, unknown>): GarmentLine[] {
  // A blank count becomes "1", the value a new line starts with in the form.
  const common = {
    nombre: String(row.nombre ?? '').trim() || '1',
    // Older rows hold this spelling.
    tricotage: row.type === 'cirulaire' ? 'circulaire' : row.type,
    degre: String(row.degre_compression ?? '').trim(),
    codeLibelle: typeof parts.codeLibelle === 'string' ? parts.codeLibelle : '',
    dureeSemaines: row.duration_weeks,
    dureeHeures: row.duration_hours,
    motivation: row.motivation,
  };
  const lowerModels = garmentModels.filter(({ group }) => group === lower);
  // Two of the arm codes lead to the same model, so the words added to the label are all that
  // keeps them apart.
  const upperLines = {
    AMT: withLabel({ ...common, model: 'manchon' }, 'avec mitaine'),
    SMT: withLabel({ ...common, model: 'manchon' }, 'sans mitaine'),
    MTG: { ...common, model: 'mitaineGant' },
  };
  // For the legs, the older tick names are the model values themselves, so each one maps straight
  // to its model.
  const lowerLines = Object.fromEntries(lowerModels.map(({ value }) => [value, { ...common, model: value }]));
  const isPair = (line: GarmentLine) =>
    lowerModels.some(({ value, isPair }) => isPair && value === line.model);

  // Makes one line for each ticked garment and ticked side. `basJarret`, `gauche` and `droite`
  // ticked give two lines, left then right; without a side tick there is one line with an empty
  // side. Ticks that are neither a known garment nor a side share one line without a model, whose
  // label names the limb and the codes.
  function linesOfLimb(limb: unknown, name: Text, known: Record<string, GarmentLine>): GarmentLine[] {
    const flags = flagsOf(limb);
    const ticked = sides.map(({ value }) => value).filter((side) => flags.includes(side));
    const unknown = flags.filter((flag) => !Object.hasOwn(known, flag) && !isIn(sides, flag));
    return [
      ...Object.entries(known).flatMap(([flag, line]) => (flags.includes(flag) ? [line] : [])),
      ...(unknown.length ? [naming(withLabel(common, name.french), unknown)] : []),
    ].flatMap((line) =>
      // A garment for both legs never counted for one side.
      (ticked.length ? ticked : [''])
        .filter((side) => !isPair(line) || !side || side === 'bilateral')
        .map((side) => ({ ...line, side })),
    );
  }
  // Ticks at the top level belong to no limb, so these lines carry no side. The limb objects
  // themselves are skipped here, since they don't equal 1.
  return [
    ...linesOfLimb(parts.inf, lower, lowerLines),
    ...linesOfLimb(parts.sup, upper, upperLines),
    ...flagsOf(parts).map((model) =>
      isIn(garmentModels, model) ? { ...common, model } : naming(common, [model]),
    ),
  ];
}
