/* What other features may use of the language models. */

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
