import { programFolder } from '#desktop/program.ts';
import { isObject, parseJson } from '#shared/json.ts';
import { companion } from '../../core/processes/companion.ts';

export const HELPER_MISSING = 'zuv-winhelper.exe not found';

/** Names the installation to the companion: the folder of the package or, from the sources, the main file. */
export const applicationOption = (): string[] => ['--app', programFolder ?? process.argv[1] ?? ''];

export interface CompanionReport {
  /** The JSON object that it wrote, whatever its exit code. */
  answer: Record<string, unknown> | null;
  /** What went wrong, or an empty text. */
  problem: string;
  code: number | null;
}

/** Runs a command that answers at once, without administrator rights. */
export async function askCompanion(command: string[], timeoutMs: number): Promise<CompanionReport> {
  const ended = await companion([...command, ...applicationOption()], null, timeoutMs);
  if (!ended) return { answer: null, problem: HELPER_MISSING, code: null };
  const { code, output, errors, isTimedOut } = ended;
  const problem = isTimedOut ? 'zuv-winhelper does not answer' : errors.trim();
  return { answer: objectIn(output.toString()), problem, code };
}

export function objectIn(text: string): Record<string, unknown> | null {
  const value = parseJson(text.replace(/^\uFEFF/, ''));
  return isObject(value) ? value : null;
}
