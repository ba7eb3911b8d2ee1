import { readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { fakePrograms } from '#desktop/native/fake-programs.ts';

/** A fake printer that stores its last job. Create it before starting the application. */
export function testPrinter() {
  const { PATH } = process.env;
  const programs = fakePrograms();
  process.env.PATH = [programs.folder, PATH].join(delimiter);
  const file = join(programs.folder, 'printed.pdf');
  return {
    works: () => programs.put('lp', `fs.writeFileSync(__dirname + '/printed.pdf', standardInput())`),
    fails: (reason: string) => programs.put('lp', `console.error('lp: Error - ${reason}'); process.exit(1)`),
    /** The words of each printed sheet. */
    async sheets(): Promise<string[]> {
      const data = new Uint8Array(readFileSync(file));
      const pdf = await getDocument({ data, verbosity: 0 }).promise;
      const sheets = [];
      for (let number = 1; number <= pdf.numPages; number++) {
        const { items } = await (await pdf.getPage(number)).getTextContent();
        const words = items.map((item) => ('str' in item ? item.str : '')).join(' ');
        sheets.push(words.replace(/\s+/g, ' '));
      }
      return sheets;
    },
    /** Adds another program that the application starts by name. */
    put: programs.put,
    remove: programs.remove,
  };
}
