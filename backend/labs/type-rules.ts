import { builtInTypeRules, LAB_RESULT_LABEL } from '#shared/labs/type-words.ts';
import { typeRuleOp } from '#shared/tasks/settings-ops.ts';
import type { DoctorData } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { changeTaskSettings, findTaskSettings, listFileLabels, readTaskSettings } from '../files/files.ts';

/**
 * Chooses a delivery's label: by the practice's rules, else by its folder's type, else as a lab result if it has an
 * XML, else by the built-in words. `folderType` is the label that it would get without the XML.
 */
export function chooseLabInboxLabel(
  data: DoctorData,
  posted: { contentType: number; rulesPath: string | null; namesPath: string | null; hasXml: boolean },
): { contentType: number; folderType: number } {
  const live = listFileLabels(data.db).map(({ id }) => id);
  const rules = findTaskSettings(data)?.regiboxTypeRules ?? [];
  const usable = rules.filter(({ fileTypeId }) => live.includes(fileTypeId));
  const fixed = labelByWord(usable, posted.rulesPath) ?? live.find((id) => id === posted.contentType);
  const folderType = fixed ?? labelByWord(builtInTypeRules, posted.namesPath) ?? LAB_RESULT_LABEL;
  return { contentType: fixed ?? (posted.hasXml ? LAB_RESULT_LABEL : folderType), folderType };
}

/** A word holds no separator, so it is found only inside one folder's name. */
function labelByWord(rules: typeof builtInTypeRules, path: string | null): number | undefined {
  const plain = (text: string) => text.normalize().toLowerCase();
  return rules.find(({ word }) => plain(path ?? '').includes(plain(word)))?.fileTypeId;
}

export const typeRuleOperations = {
  'get-regibox-type-rules': operation('GET settings/regibox-type-rules', {
    needs: 'user',
    reads: 'settings',
    run(_, call) {
      const { regiboxTypeRules: rules, fileTypes } = readTaskSettings(call);
      return { rules, labels: fileTypes.toSorted((one, other) => one.sortOrder - other.sortOrder) };
    },
  }),

  'change-regibox-type-rules': operation('POST settings/regibox-type-rules', {
    needs: 'settings.access',
    input: { change: typeRuleOp },
    run({ change }, call) {
      changeTaskSettings(call, change, 'type_rule_invalid');
    },
  }),
};
