import { Cron } from 'croner';

export interface Job {
  name: string;
  /** A cron expression: "*\/5 * * * *" is every five minutes. */
  when: string;
  run(): unknown;
}

const clocks: Cron[] = [];

/** Schedules a job. A run is skipped while the previous one is still going. */
export function schedule({ name, when, run }: Job): void {
  clocks.push(
    new Cron(
      when,
      { name, protect: () => console.log(`Skipping ${name}: previous instance still running`) },
      async () => {
        try {
          await run();
        } catch (error) {
          console.error(`[jobs] ${name} failed:`, error);
        }
      },
    ),
  );
}

export function stopJobs(): void {
  for (const clock of clocks.splice(0)) clock.stop();
}
