/** A line can't be longer than the one that is understood, with some blanks. */
const LONGEST_REST = 64;

/** The service's host holds the other end of the standard input: "quit", or its end, ends the back end in good order. */
export function watchServiceInput(quit: (reason: string) => void): void {
  // Nobody may be reading it.
  process.stdout.on('error', () => {});
  let rest = '';
  process.stdin
    .setEncoding('utf8')
    .on('data', (text: string) => {
      const lines = (rest + text).split('\n');
      rest = lines.pop()!;
      if (rest.length > LONGEST_REST) rest = '';
      if (lines.some((line) => line.trim() === 'quit')) quit('asked by the service');
    })
    .on('end', () => quit('the service is gone'))
    .on('error', (error) => {
      console.error('[service] standard input failed', error);
      quit('standard input failed');
    });
}
