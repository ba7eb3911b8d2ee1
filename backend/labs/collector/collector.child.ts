/* The collector's process. A network folder can hang for ever, and only a process can be killed for that. */
import { once } from 'node:events';
import { type BackEnd, collect, type Problem, type Round } from './collect.ts';

export type FromCollector =
  | { [Ask in keyof BackEnd]: { ask: Ask; input: Parameters<BackEnd[Ask]> } }[keyof BackEnd]
  | { ask: 'finish'; problems: Problem[] };

/** One request is open at a time, so the next message is its answer. */
async function request<Answer>(message: FromCollector): Promise<Answer> {
  process.send!(message);
  const [{ answer, code }] = await once(process, 'message');
  if (code) throw Object.assign(new Error(code), { code });
  return answer;
}

process.on('disconnect', () => process.exit());
process.once('message', async (round: Round) => {
  const problems = await collect(round, {
    knownState: (...input) => request({ ask: 'knownState', input }),
    deliver: (...input) => request({ ask: 'deliver', input }),
  });
  await request({ ask: 'finish', problems });
  process.disconnect();
});
