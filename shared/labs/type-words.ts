/** The ids of the labels that every database has. */
export const LAB_RESULT_LABEL = 1;
export const IMAGING_LABEL = 2;
export const REPORT_LABEL = 3;

export const LONGEST_RULE_WORD = 60;
export const isRuleWord = (word: string): boolean => word.trim() !== '' && !/[/\\]/.test(word);

/** The words of folder names that give a delivery its label when no rule of the practice does. */
export const builtInTypeRules = [
  { word: 'radio', fileTypeId: IMAGING_LABEL },
  { word: 'imag', fileTypeId: IMAGING_LABEL },
  { word: 'rapport', fileTypeId: REPORT_LABEL },
  { word: 'courrier', fileTypeId: REPORT_LABEL },
];
