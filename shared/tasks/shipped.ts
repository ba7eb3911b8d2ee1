/*
 * Supplies the built-in wording for boards, columns, labels, an executor and AI instructions, and
 * picks the language only when a text is asked for. The records built here carry keys instead of
 * words, so one stored record can read differently for each reader. Both exported lookups try the
 * record's own wording first and fall back to a table through one shared helper. The tables are
 * keyed without the `tasks.defaults.` prefix that the records' keys carry, and the helper bridges
 * the two.
 */
import type { Language } from '../languages.ts';
import type { AiInstruction } from './settings.ts';

/**
 * Requires a wording for each `Language`: a new language fails to compile until every entry below
 * has it. The keys of the tables are plain strings, so the compiler doesn't notice a misspelt or
 * missing one.
 */
type Words = Record<Language, string>;

/** The names of what comes with the board, until somebody renames it. */
const names: Record<string, Words> = {
  'boards.results': {
    fr: 'Résultats et courrier',
    de: 'Ergebnisse und Post',
    en: 'Results and mail',
    lb: 'Resultater a Courrier',
  },
  'boards.practice': { fr: 'Cabinet', de: 'Praxis', en: 'Practice', lb: 'Cabinet' },
  'columns.new': { fr: 'Nouveau', de: 'Neu', en: 'New', lb: 'Nei' },
  'columns.todo': { fr: 'À faire', de: 'Zu erledigen', en: 'To do', lb: 'Ze maachen' },
  'columns.doing': { fr: 'En cours', de: 'In Arbeit', en: 'In progress', lb: 'Amgaang' },
  'columns.waiting': { fr: 'En attente', de: 'Wartet', en: 'Waiting', lb: 'Waart' },
  'labels.urgent': { fr: 'Urgent', de: 'Dringend', en: 'Urgent', lb: 'Dréngend' },
  'labels.call': { fr: 'À rappeler', de: 'Zurückrufen', en: 'Call back', lb: 'Zeréckruffen' },
  'labels.prescription': { fr: 'Ordonnance', de: 'Verordnung', en: 'Prescription', lb: 'Ordonnance' },
  'labels.mail': { fr: 'Courrier', de: 'Post', en: 'Mail', lb: 'Courrier' },
  'labels.cmcm': { fr: 'CMCM', de: 'CMCM', en: 'CMCM', lb: 'CMCM' },
  'labels.partial': {
    fr: 'Résultat partiel',
    de: 'Teilergebnis',
    en: 'Partial result',
    lb: 'Deelresultat',
  },
  'executors.main': {
    fr: 'IA de cet ordinateur',
    de: 'KI dieses Computers',
    en: 'AI on this computer',
    lb: 'KI vun dësem Computer',
  },
  'instructions.post': {
    fr: 'Classer le courrier scanné',
    de: 'Gescannte Post ablegen',
    en: 'File the scanned post',
    lb: 'Gescannte Courrier ofleeën',
  },
  'instructions.general': {
    fr: 'Faire ce que la tâche demande',
    de: 'Tun, was die Aufgabe verlangt',
    en: 'Do what the task asks',
    lb: 'Maachen, wat d’Aufgab freet',
  },
};

/** The texts of the instructions. They say what is to be done; how tools work stands in the tools. */
const texts: Record<string, Words> = {
  'instructionTexts.post': {
    fr: `Classe ce document scanné dans les dossiers des patients.
Lis toutes les pages. Une page sans texte se lit en image. Plusieurs courriers peuvent se suivre dans un même scan : sépare-les par patient et par courrier.
Pour chaque courrier, cherche le patient par son matricule, sinon par son nom et sa date de naissance. Crée une tâche avec ses pages, et un titre qui dit de quel courrier il s’agit, de qui il vient et de quelle date il est.
Si tu n’es pas certain du patient, laisse le patient vide et écris en commentaire ce qui manque. Ne devine jamais.
Une page vide appartient au courrier qui la précède. Quand toutes les pages sont classées, la tâche est terminée.`,
    de: `Lege dieses gescannte Dokument in den Akten der Patienten ab.
Lies alle Seiten. Eine Seite ohne Text wird als Bild gelesen. Ein Scan kann mehrere Schreiben enthalten: Trenne sie nach Patient und Schreiben.
Suche für jedes Schreiben den Patienten über seine Matrikel, sonst über Namen und Geburtsdatum. Erstelle eine Aufgabe mit seinen Seiten und einem Titel, der sagt, um welches Schreiben es geht, von wem es kommt und von wann es ist.
Wenn du beim Patienten nicht sicher bist, lass ihn leer und schreibe in einem Kommentar, was fehlt. Rate nie.
Eine leere Seite gehört zum Schreiben davor. Wenn alle Seiten abgelegt sind, ist die Aufgabe erledigt.`,
    en: `File this scanned document in the patients’ records.
Read all pages. A page without text is read as a picture. One scan may hold several letters: separate them by patient and letter.
For each letter, look for the patient by matricule, else by name and date of birth. Create a task with its pages, and a title that says what the letter is, whom it comes from and its date.
If you are not certain of the patient, leave the patient empty and write in a comment what is missing. Never guess.
An empty page belongs to the letter before it. When all pages are filed, the task is done.`,
    lb: `Lee dëst gescannt Dokument an den Dossiere vun de Patienten of.
Lies all Säiten. Eng Säit ouni Text gëtt als Bild gelies. E Scan kann e puer Bréiwer enthalen: Trenn se no Patient a Bréif.
Sich fir all Bréif de Patient iwwer seng Matricule, soss iwwer Numm a Gebuertsdatum. Maach eng Aufgab mat senge Säiten an engem Titel, dee seet, ëm wéi ee Bréif et geet, vu wiem e kënnt a vu wéini en ass.
Wann s de beim Patient net sécher bass, looss en eidel a schreif an engem Kommentar, wat feelt. Rot ni.
Eng eidel Säit gehéiert zum Bréif virdrun. Wann all Säiten ofgeluecht sinn, ass d’Aufgab fäerdeg.`,
  },
  'instructionTexts.general': {
    fr: `Fais ce que demandent le titre, la description et les commentaires de la tâche. Écris le résultat en commentaire, court et dans la langue de la tâche. Si quelque chose manque ou n’est pas clair, écris-le et rends la tâche.`,
    de: `Tu, was Titel, Beschreibung und Kommentare der Aufgabe verlangen. Schreibe das Ergebnis als Kommentar, kurz und in der Sprache der Aufgabe. Wenn etwas fehlt oder unklar ist, schreibe es und gib die Aufgabe zurück.`,
    en: `Do what the task’s title, description and comments ask. Write the result as a comment, short and in the task’s language. If something is missing or unclear, say so and hand the task back.`,
    lb: `Maach, wat den Titel, d’Beschreiwung an d’Kommentare vun der Aufgab froen. Schreif d’Resultat als Kommentar, kuerz an an der Sprooch vun der Aufgab. Wann eppes feelt oder net kloer ass, schreif et a gëff d’Aufgab zréck.`,
  },
};

const wordsOf = (from: Record<string, Words>, key: string | undefined, language: Language) =>
  from[key?.replace('tasks.defaults.', '') ?? '']?.[language] ?? '';

/** How a board, column, label, instruction or executor is called. */
export const displayName = (
  { name, nameKey }: { name: string | null; nameKey?: string },
  language: Language,
): string => name ?? wordsOf(names, nameKey, language);

/**
 * Uses `||` where `displayName` uses `??`, because an instruction without its own text holds ''
 * and not null. With `??` the empty text would win, and the shipped wording would never appear. It
 * also means that an instruction whose text has been emptied shows the shipped wording again if it
 * has a `textKey`, whereas an empty name stays empty.
 */
export const instructionText = (
  { text, textKey }: Pick<AiInstruction, 'text' | 'textKey'>,
  language: Language,
): string => text || wordsOf(texts, textKey, language);

/**
 * Leaves `name` null and `text` empty on purpose: these are the values at which `displayName` and
 * `instructionText` turn to the tables. One short key serves both, so 'post' needs
 * 'instructions.post' among the names and 'instructionTexts.post' among the texts; without either,
 * that part comes out blank. `shipped: true` matters beyond display: `assignTo` in task-changes.ts
 * lets an AI author hand a task to a shipped instruction, but refuses another unless the task is
 * already under it. Tasks refer to an instruction by `uuid`, so a changed one would no longer
 * match those that hold the old value.
 */
const shipped = (uuid: string, kind: 'split' | 'generic', key: string) => ({
  uuid,
  kind,
  name: null,
  nameKey: `tasks.defaults.instructions.${key}`,
  text: '',
  textKey: `tasks.defaults.instructionTexts.${key}`,
  authorUuid: null,
  authorName: null,
  shipped: true,
});

/** The instructions for the AI that each practice gets once. Add new ones at the end. */
export const shippedInstructions: readonly AiInstruction[] = [
  shipped('0c1f6a3e-5a0b-4d5e-9d0a-3f3f8a5a7b11', 'split', 'post'),
  shipped('6d0f9a52-8a3c-4f0e-8b57-6b1f0f2c9e42', 'generic', 'general'),
];
