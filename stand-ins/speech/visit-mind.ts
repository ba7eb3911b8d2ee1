/*
 * Answers as a model would, by searching the transcript with fixed patterns. The property found in
 * the schema of `fill_block` decides which kind of block is filled, and the first that matches
 * wins. What hasn't been said yet stays empty, so the answers grow with the visit.
 */
import type { Mind } from '../ai/mind.ts';

/** What a model makes of the demo's visit: for blocks whose name matches, the words that must have been said, and a text. */
const texts: [block: RegExp, said: RegExp, text: string][] = [
  [/motif|anamn/i, /gorge/i, 'Mal de gorge depuis trois jours, fièvre le soir. Pas de toux.'],
  [/examen/i, /amygdales/i, 'Amygdales rouges avec dépôt blanc. Ganglions sous-maxillaires sensibles.'],
  [/diagnos/i, /amygdales/i, 'Angine'],
  [/traitement/i, /amoxicilline/i, 'Amoxicilline pendant six jours. Paracétamol si douleur.'],
  [/allerg/i, /aspirine/i, 'Aspirine (éruption)'],
];

/** Fills the blocks from the demo's visit, as far as it has been heard. */
export const visitMind: Mind = ({ messages, tools }) => {
  const tool = tools.find(({ name }) => name === 'fill_block');
  if (!tool) return undefined;
  // What stands before the heading is the question, with the block's name, the day or the list of
  // tests; what follows is the transcript.
  const [question = '', transcript = ''] = messages[0]!.text.split('Transcript of the visit:');
  const properties = tool.schema.properties as Record<
    string,
    { properties?: Record<string, { description?: string }> }
  >;
  // Gives an empty array when nothing matches, so callers can take groups apart or test `length`
  // without a check for null.
  const said = (pattern: RegExp) => pattern.exec(transcript) ?? [];
  const fill = (args: object) => ({
    calls: [{ name: tool.name, args: { result: 'Filled in from the visit.', ...args } }],
  });

  if (properties.add) {
    const [, name = ''] = /^Block: (.*)$/m.exec(question) ?? [];
    // The block must fit and its words must have been said: an "Examen" stays empty until
    // "amygdales" is heard.
    const found = texts.find(([block, words]) => block.test(name) && words.test(transcript));
    return fill({ add: found?.[2] ?? '', replace: [] });
  }
  if (properties.values) {
    const [, temp] = said(/température est à (\d+,?\d*)/);
    const [, sys, dia] = said(/tension est à (\d+) sur (\d+)/);
    const [, pou] = said(/pouls à (\d+)/);
    // The round trip through JSON drops values that are undefined. Once only the temperature has
    // been said, the result is just `temp` with "38,2".
    return fill({ values: JSON.parse(JSON.stringify({ temp, sys, dia, pou })) });
  }
  if (properties.medicines) {
    const medicine = (name: string, strength: string, posology: string) => ({
      name,
      strength,
      form: '',
      posology,
    });
    return fill({
      medicines: [
        ...(said(/amoxicilline/).length
          ? [medicine('Amoxicilline', '1 g', '2 fois par jour pendant 6 jours')]
          : []),
        ...(said(/paracétamol/).length ? [medicine('Paracétamol', '', '3 fois par jour si douleur')] : []),
      ],
    });
  }
  if (properties.tests) {
    // Takes the number at the start of the test's line in the question: "4.2 Hémogramme" gives
    // "4.2". A test that isn't listed gives undefined and is left out below.
    const numberOf = (name: RegExp) =>
      question
        .split('\n')
        .find((line) => name.test(line))
        ?.match(/^[\d.]+/)?.[0];
    const asked = said(/prise de sang/).length ? [/Hémogramme/, /C.réactive/] : [];
    return fill({ tests: asked.flatMap((name) => numberOf(name) ?? []), other: [] });
  }
  if (properties.fields) {
    const [, today = ''] = /^Today: (.{10})/m.exec(question) ?? [];
    // Needs an ISO day in the question, as `toISOString` throws on an invalid date. Such a day is
    // read as UTC, so 24 hours more is exactly the next day.
    const tomorrow = new Date(Date.parse(today) + 86_400_000).toISOString().slice(0, 10);
    // Fields are recognised by how their description begins, not by their key; others are left
    // out.
    const days = Object.entries(properties.fields.properties ?? {}).flatMap(([key, { description = '' }]) => {
      if (/^first day/i.test(description)) return [[key, today]];
      return /^last day/i.test(description) ? [[key, tomorrow]] : [];
    });
    return fill({ fields: Object.fromEntries(said(/certificat/).length ? days : []) });
  }
  return fill({
    continuation: said(/gorge/).length ? 'Le patient doit rester au calme pendant deux jours.' : '',
  });
};
