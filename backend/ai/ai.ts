/* What other features may use of the language models. */

export { type DocumentContent, readDocumentForAi } from './documents/document.ts';
export { fileAnswer } from './documents/file-answer.ts';
export { readFileForAi } from './documents/read-file.ts';
export { checkModel } from './models/check.ts';
export { type Conversation, converse } from './models/converse.ts';
export { errorTextOf, withoutKey } from './models/exchange.ts';
export {
  aiTurn,
  imagesInToolResults,
  listModels,
  modelOfAnswer,
  modelTakesImages,
  usageOfAnswer,
} from './models/models.ts';
export {
  type AiImage,
  type AiMessage,
  type AiModelInfo,
  AiProviderError,
  type AiToolCall,
  type AiToolOutput,
  type AiToolSpec,
  type AiTrace,
  type AiTurnRequest,
  type AiTurnResult,
  type ModelCheckResult,
} from './models/turn.ts';
export { costOf, priceOfUsage, roundedPrice } from './prices/cost.ts';
export { parseRecordPeriod, type RecordPeriod } from './record/period.ts';
export {
  buildRecordReadAnswer,
  type RecordReadResult,
  readPatientRecordForAi,
} from './record/read-record.ts';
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
export { flushUsageLog } from './usage-log/log-files.ts';
export {
  type LoggedSession,
  LogRecord,
  logApplied,
  logSpeechmaticsCheck,
  logSpeechmaticsSession,
  newLogId,
  startLog,
} from './usage-log/log-record.ts';
export { readLogEntry, readLogPage } from './usage-log/read-log.ts';
