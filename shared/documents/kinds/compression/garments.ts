import { isObject } from '../../../json.ts';
import { type Text, text } from '../../../screen-text.ts';
import { objectOf } from '../../records/values.ts';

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

export const hasSide = (model: unknown): boolean =>
  garmentModels.some(({ value, group }) => value === model && group !== other);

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

/** The garments of a row, in its current or its older layout. Throws if its JSON can't be read. */
export function garmentLinesOf(row: Readonly<Record<string, unknown>>): GarmentLine[] {
  const parts = objectOf(row.body_parts);
  if (Array.isArray(parts.lines)) return parts.lines.filter(isObject);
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
  const perSide = (limb: unknown, flag: string, line: GarmentLine): GarmentLine[] =>
    isObject(limb) && limb[flag] === 1
      ? sides
          .filter(({ value }) => limb[value] === 1)
          .map(({ value }) => ({ ...common, ...line, side: value }))
      : [];
  const sleeve = (words: string) => ({
    model: 'manchon',
    codeLibelle: [common.codeLibelle, words].filter(Boolean).join(' – '),
  });
  return [
    ...garmentModels
      .filter(({ group }) => group === lower)
      .flatMap(({ value, isPair }) =>
        perSide(parts.inf, value, { model: value }).filter(({ side }) => !isPair || side === 'bilateral'),
      ),
    ...perSide(parts.sup, 'AMT', sleeve('avec mitaine')),
    ...perSide(parts.sup, 'SMT', sleeve('sans mitaine')),
    ...perSide(parts.sup, 'MTG', { model: 'mitaineGant' }),
    ...['tete', 'tronc'].filter((model) => parts[model] === 1).map((model) => ({ ...common, model })),
  ];
}
