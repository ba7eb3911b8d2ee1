/*
 * Measures how long a key press takes to show in the consultation's text field while some 240
 * misspelt words are underlined, against the same key in a plain text area with the same text.
 * Spell checking has to be switched on in the settings first, and the timing waits until the
 * underlining has caught up.
 */
import { compare, type Figure } from '../tools/compare.ts';
import { startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { timeUntilPainted } from './record.bench.ts';

/** A key in a consultation of 10,000 characters with mistakes in every line, against one in a bare text area. */
export async function bench(): Promise<Figure[]> {
  const application = await startApplication(addPractice);
  try {
    const page = await application.openPage('/settings/interface');
    page.on('dialog', (leave) => leave.accept());
    await page.locator('::-p-text(Souligner les fautes dans les textes)').click();
    await page.waitForSelector('::-p-text(Langue des textes)');
    await page.goto(new URL('/patients/patient-search', page.url()).href, { waitUntil: 'networkidle0' });
    await page.keyboard.type('thill\n');
    await page.waitForSelector('textarea:focus');
    await page.evaluate(() => {
      const line = 'Le patiant se plaint de douleurs depuis trois jours, sans fièvre ni hypertention.\n';
      // The fraction is dropped by repeat: a line has 82 characters, so 10,000 / 82 = 121.95 gives
      // 121 lines, or 9,922 characters.
      const text = line.repeat(10_000 / line.length);
      document.execCommand('insertText', false, text);
      const bare = document.createElement('textarea');
      bare.id = 'bare';
      bare.value = text;
      bare.style.cssText = 'position: fixed; top: 0; z-index: 999; field-sizing: content; width: 20rem';
      document.body.append(bare);
    });
    // With two mistakes in a line, 242 ranges are due, so passing 200 means that most of the text
    // has been checked.
    await page.waitForFunction(() => (CSS.highlights.get('misspelt')?.size ?? 0) > 200);
    const key = (selector: string) => async () => {
      await page.focus(selector);
      return timeUntilPainted(page, 'keydown', '', () => page.keyboard.press('a'));
    };
    return [
      await compare('spelling-key-to-paint', key('main [data-first-field] textarea'), key('#bare'), 41),
    ];
  } finally {
    await application.stop();
  }
}
