import { loadModule } from 'hunspell-asm';
import { wordsOf } from '#shared/spelling/words.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { figure } from '../app/testing-figures.ts';

/** A thousand words through the dispatch and the worker, against the bare library in this thread. */
export async function bench() {
  const { close } = openInstallation();
  try {
    const { ask } = addDoctor();
    const { default: source } = await import('dictionary-fr');
    const library = await loadModule();
    const bare = library.create(library.mountBuffer(source.aff), library.mountBuffer(source.dic));
    const words = manyWords(Buffer.from(source.dic).toString());
    return [
      await figure(
        'spelling-1000-words',
        () => ask('check-spelling', { language: 'fr', words }),
        () => words.filter((word) => !bare.spell(word)),
      ),
    ];
  } finally {
    await close();
  }
}

/** Words from all over the dictionary, every tenth of them with a typing mistake. */
function manyWords(dictionary: string): string[] {
  const lines = dictionary.split('\n');
  const step = Math.floor(lines.length / 1100);
  return lines
    .filter((_, line) => line % step === 0)
    .flatMap((line) => wordsOf(line.split(/[/\t]/)[0]!).slice(0, 1))
    .slice(0, 1000)
    .map(({ word }, at) => (at % 10 ? word : `${word.slice(0, -2)}xq`));
}
