import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import {
  builtInTypeRules,
  isRuleWord,
  LAB_RESULT_LABEL,
  LONGEST_RULE_WORD,
} from '#shared/labs/type-words.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { rowId, shortText } from '../core/fields.ts';
import { type Call, operation } from '../core/operation.ts';
import { SerialQueue } from '../core/queue.ts';
import { type RefusalCode, refuse } from '../core/refusal.ts';
import { otherDoctors } from '../db/doctor-databases.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

const KEY = 'regibox-type-rules';
/** The rules belong to the whole practice. Each database holds a copy, and the highest version counts. */
const copy = z.object({
  version: z.number().int(),
  rules: z.array(z.object({ uuid: shortText, word: shortText.refine(isRuleWord), fileTypeId: rowId })),
});
type Rules = z.output<typeof copy>['rules'];

const newest = <Copy extends { version: number }>(copies: Copy[]): Copy =>
  copies.reduce((best, each) => (each.version > best.version ? each : best));

const readTypeRules = (data: DoctorData) =>
  newest(
    [data, ...otherDoctors(data.doctor)].map(
      ({ db }) => copy.safeParse(readJsonSetting(db, KEY)).data ?? { version: 0, rules: [] },
    ),
  );

const readLabels = (db: Database) =>
  db.all<{ id: number; name: string; icon: string; color: string; deleted_at: string | null }>`
    SELECT id, name, icon, color, deleted_at FROM file_labels ORDER BY sort_order, id`;

/**
 * Chooses a delivery's label: by the practice's rules, else by its folder's type, else as a lab result if it has an
 * XML, else by the built-in words. `folderType` is the label that it would get without the XML.
 */
export function chooseLabInboxLabel(
  data: DoctorData,
  posted: { contentType: number; rulesPath: string | null; namesPath: string | null; hasXml: boolean },
): { contentType: number; folderType: number } {
  const live = readLabels(data.db).flatMap(({ id, deleted_at }) => (deleted_at ? [] : id));
  const rules = readTypeRules(data).rules.filter(({ fileTypeId }) => live.includes(fileTypeId));
  const fixed = labelByWord(rules, posted.rulesPath) ?? live.find((id) => id === posted.contentType);
  const folderType = fixed ?? labelByWord(builtInTypeRules, posted.namesPath) ?? LAB_RESULT_LABEL;
  return { contentType: fixed ?? (posted.hasXml ? LAB_RESULT_LABEL : folderType), folderType };
}

/** A word holds no separator, so it is found only inside one folder's name. */
function labelByWord(rules: typeof builtInTypeRules, path: string | null): number | undefined {
  const plain = (text: string) => text.normalize().toLowerCase();
  return rules.find(({ word }) => plain(path ?? '').includes(plain(word)))?.fileTypeId;
}

const getCopy = operation('GET settings/regibox-type-rules', {
  needs: 'user',
  run: (_, call) => ({ ...readTypeRules(call), labels: readLabels(call.db) }),
});

const saveCopy = operation('PUT settings/regibox-type-rules', {
  needs: 'settings.access',
  input: copy.shape,
  run: (input, { db, doctor }) => writeSetting(db, doctor, KEY, JSON.stringify(input)),
});

const change = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('regibox-rule-add'),
    word: z.string().trim().max(LONGEST_RULE_WORD),
    fileTypeId: rowId,
  }),
  z.object({ kind: z.literal('regibox-rule-move'), ruleUuid: shortText, direction: z.literal([-1, 1]) }),
  z.object({ kind: z.literal('regibox-rule-delete'), ruleUuid: shortText }),
]);
const changes = new SerialQueue();

export const typeRuleOperations = {
  'get-regibox-type-rules-copy': getCopy,
  'save-regibox-type-rules-copy': saveCopy,

  'get-regibox-type-rules': operation('desktop', {
    needs: 'delegated',
    reads: 'settings',
    others: true,
    run: (_, call) => readOfPractice(call),
  }),

  'change-regibox-type-rules': operation('desktop', {
    needs: 'delegated',
    input: { change },
    run: (input, call) =>
      changes.run(KEY, async () => {
        const current = await readOfPractice(call);
        const rules = applyChange(current, input.change);
        answersOrRefusal(await call.ofPractice(saveCopy, { version: current.version + 1, rules }));
      }),
  }),
};

const readOfPractice = async (call: Call) => newest(answersOrRefusal(await call.ofPractice(getCopy, {})));

function answersOrRefusal<Answer>(outcome: {
  answers: { answer: Answer }[];
  failed: { code: string }[];
}): Answer[] {
  if (outcome.answers.length) return outcome.answers.map(({ answer }) => answer);
  const code = outcome.failed[0]?.code ?? 'no_doctor';
  if (code === 'fault') throw new Error('No database could be asked for the type rules.');
  return refuse(code as RefusalCode);
}

function applyChange(
  { rules, labels }: { rules: Rules; labels: ReturnType<typeof readLabels> },
  asked: z.output<typeof change>,
): Rules {
  if (asked.kind === 'regibox-rule-add') {
    const { word, fileTypeId } = asked;
    const isLive = labels.some(({ id, deleted_at }) => id === fileTypeId && !deleted_at);
    return isRuleWord(word) && isLive
      ? [...rules, { uuid: randomUUID(), word, fileTypeId }]
      : refuse('type_rule_invalid');
  }
  const rule = rules.find(({ uuid }) => uuid === asked.ruleUuid) ?? refuse('type_rule_invalid');
  const others = rules.filter((each) => each !== rule);
  if (asked.kind === 'regibox-rule-delete') return others;
  const place = rules.indexOf(rule) + asked.direction;
  return rules[place] ? others.toSpliced(place, 0, rule) : refuse('type_rule_invalid');
}
