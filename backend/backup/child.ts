/*
 * Hands one backup task to a forked process and turns its single answer message, together with its
 * exit, into a resolved value, a refusal or an error.
 */
import { fork } from 'node:child_process';
import { userDataFile } from '../core/installation.ts';
import { Refusal, type RefusalCode } from '../core/refusal.ts';
import { programFile } from '../core/worker.ts';
import type { tasks } from './tasks.child.ts';

type Tasks = typeof tasks;
/**
 * "never" fits the result type of whichever task ran.
 */
type Answer = { value?: never; code?: RefusalCode | 'fault'; detail?: Refusal['detail'] };

/** Runs one task in a process of its own. Keys travel over its message channel, never in its arguments. */
export function runInChild<Task extends keyof Tasks>(
  task: Task,
  order: Parameters<Tasks[Task]>[0],
): Promise<Awaited<ReturnType<Tasks[Task]>>> {
  const child = fork(programFile('backup-tasks.child.mjs'), [userDataFile()], { execArgv: [] });
  let answer: Answer | undefined;
  child.once('message', (message: Answer) => {
    answer = message;
    // An open channel can keep the child running, and then "exit" wouldn't come.
    child.disconnect();
  });
  child.send({ task, order });
  return new Promise((resolve, reject) => {
    child.once('error', reject);
    // Settles at the exit, when the child has let go of its files. Without an answer, the exit
    // code or signal goes into the error.
    child.once('exit', (exitCode, signal) => {
      if (!answer || answer.code === 'fault') reject(new Error(`${task} failed (${exitCode ?? signal})`));
      else if (answer.code) reject(new Refusal(answer.code, answer.detail));
      else resolve(answer.value!);
    });
  });
}
