/* What other features may use of the language models. */

export { type DocumentContent, readDocumentForAi } from './documents/document.ts';
export { fileAnswer } from './documents/file-answer.ts';
export { readFileForAi } from './documents/read-file.ts';
export { checkModel } from './models/check.ts';
export { converse } from './models/converse.ts';
export { withoutKey } from './models/exchange.ts';
export {
  imagesInToolResults,
  listModels,
  modelTakesImages,
  usageOfAnswer,
} from './models/models.ts';
export {
  type AiImage,
  type AiModelInfo,
  AiProviderError,
  type AiToolCall,
  type AiToolOutput,
  type AiToolSpec,
  type ModelCheckResult,
} from './models/turn.ts';
export { costOf } from './prices/cost.ts';
export { parseRecordPeriod, type RecordPeriod } from './record/period.ts';
export {
  buildRecordReadAnswer,
  type RecordReadResult,
  readPatientRecordForAi,
} from './record/read-record.ts';
export { keyHint, serviceKeyPattern } from './service-key.ts';
export {
  type AiTool,
  callTool,
  failed,
  schemaOf,
  specOf,
  type ToolAnswer,
  type ToolHost,
  tool,
} from './tools.ts';
export {
  LogRecord,
  logApplied,
  logSpeechmaticsCheck,
  logSpeechmaticsSession,
  startLog,
} from './usage-log/log-record.ts';
export { readLogEntry, readLogPage } from './usage-log/read-log.ts';
