// npm run help [ARTICLE]: takes the pictures of the help on the demo practice, in each language, and finds where their
// arrows point. `npm run help patient-search/add-new` takes one article's.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { buildAll } from './build.mjs';
import { frenchTexts, translationFiles } from './screen-texts.mjs';
import { needBrowser, setUp, top } from './setup.mjs';

await setUp();
await buildAll();
await needBrowser();
const { default: puppeteer } = await import('puppeteer-core');
const { findBrowser, sandboxArguments } = await import(join(top, 'dist', 'backend', 'browser.mjs'));
const { sections } = await import(join(top, 'screens', 'help', 'articles', 'sections.ts'));
const { helpPictures } = await import(join(top, 'screens', 'help', 'pictures.ts'));

const { width, height, fileOf } = helpPictures;
const placesFile = join(top, 'screens', 'help', 'articles', 'arrows.json');
/**
 * The earlier arrows are the starting point, so a run for one article keeps those of the others.
 */
const places = JSON.parse(readFileSync(placesFile, 'utf8'));
const wanted = process.argv[2] ?? '';
/**
 * French texts come as a flat map from key to text. The other languages come from the translation
 * files, as a map from key to the texts by language.
 */
const french = Object.fromEntries(frenchTexts().map(({ key, text }) => [key, text]));
const translations = Object.assign(
  {},
  ...translationFiles().map((file) => JSON.parse(readFileSync(join(top, file), 'utf8'))),
);

/**
 * One flat list in the order of the help. Steps count from 1, so the first of
 * `patient-search/add-new` is `patient-search/add-new/1`, which names both its picture and its
 * entry in arrows.json.
 */
const steps = sections.flatMap((section) =>
  section.subsections.flatMap(({ slug, steps }) =>
    steps.map((step, index) => ({
      step,
      article: `${section.slug}/${slug}`,
      name: `${section.slug}/${slug}/${index + 1}`,
    })),
  ),
);
const failed = [];
// The languages run side by side and share `failed` and `places`. Both, and `steps`, must be set
// before this call.
await Promise.all(['fr', 'de', 'en', 'lb'].map(takePictures));
const names = new Set(steps.map(({ name }) => name));
// Drops the arrows of steps that no longer exist, and sorts the rest so that the order in which
// pictures were taken doesn't show in the file.
for (const language of Object.keys(places))
  places[language] = Object.fromEntries(
    Object.entries(places[language])
      .filter(([name]) => names.has(name))
      .sort(),
  );
writeFileSync(placesFile, JSON.stringify(places));
spawnSync(process.execPath, [
  join(top, 'node_modules/@biomejs/biome/bin/biome'),
  'format',
  '--write',
  placesFile,
]);
// This comes after the file is written, so one failure doesn't lose the arrows of the other steps.
// A failed step keeps its earlier entry, if it had one.
if (failed.length) {
  console.error(failed.join('\n'));
  process.exit(1);
}
process.exit(0);

/** Each language has a demo practice of its own, so that every picture shows the same. */
async function takePictures(language) {
  const data = mkdtempSync(join(tmpdir(), 'vuzo-help-'));
  const program = join(top, 'dist', 'backend', 'main.mjs');
  const application = spawn(process.execPath, [program, '--headless', '--demo', '--data', data], {
    // The page of remote support shows its choices only with a relay. Nothing connects to it here.
    env: { ...process.env, IS_TEST: '1', VUZO_SUPPORT_RELAY: 'ws://127.0.0.1:9' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
  try {
    const address = await addressIn(application.stdout);
    // One page for each account, opened at the first step that needs it. Later steps go on in the
    // same page and practice, so what a step changes there can show in the pictures after it.
    const accounts = new Map();
    for (const { step, article, name } of steps) {
      // The argument is compared as a prefix: `patient-search` takes the whole section, and an
      // empty one takes everything.
      if (!article.startsWith(wanted)) continue;
      const { account = 1 } = step;
      if (!accounts.has(account))
        accounts.set(account, await openAccount(browser, address, account, language));
      try {
        await takePicture(accounts.get(account), step, name, language);
        console.log(`${language} ${name}`);
      } catch (error) {
        failed.push(`${language} ${name}: ${error.message}`);
      }
    }
  } finally {
    await browser.close();
    application.kill();
    // The data folder is removed only when the application has ended and no longer writes to it.
    await once(application, 'exit');
    rmSync(data, { recursive: true, force: true });
  }
}

async function addressIn(output) {
  for await (const line of createInterface(output)) {
    const address = /http:\/\/\S+/.exec(line)?.[0];
    if (address) {
      // Leaving the loop closes the reader, which pauses the stream. Without this, the pipe could
      // fill up and block the application at its next output.
      output.resume();
      return address;
    }
  }
  throw new Error('the application ended before it told its address');
}

async function openAccount(browser, address, account, language) {
  // A context has its own cookies and storage, so the accounts don't sign each other out.
  const page = await (await browser.createBrowserContext()).newPage();
  await page.setViewport({ width, height });
  page.setDefaultTimeout(20_000);
  // An open dialog, such as the question on leaving a page, would otherwise hold up the next step.
  page.on('dialog', (leave) => leave.accept());
  // Registered before the first `goto`, so that the flag is set before the page's own scripts run,
  // and again at each navigation.
  await page.evaluateOnNewDocument(() => {
    window.__DOCS_NO_AUTO_HELP = true;
  });
  await page.goto(address, { waitUntil: 'networkidle0' });
  await page.waitForSelector('main button');
  await (await page.$$('main button'))[account - 1].click();
  await page.waitForSelector('nav a[href="/misc"]');
  // The language is the computer's, so a second account has it already.
  if ((await page.$eval('html', ({ lang }) => lang || 'fr')) !== language) {
    // The button is found by its French label, so this relies on the page being in French until
    // now.
    await page.locator(`header button[aria-label="${french['interfacePage.language']}"]`).click();
    await page.locator(`[role=menuitem][lang=${language}]`).click();
  }
  await page.waitForFunction((lang) => document.documentElement.lang === lang, {}, language);
  return page;
}

async function takePicture(page, step, name, language) {
  // Puts the screen's text in place of a key in braces: `[aria-label="{interfacePage.language}"]`
  // gets the label in the picture's language. An unknown key throws for a translated language, and
  // the step is listed as failed.
  const inLanguage = (selector) =>
    selector.replace(/\{([\w.-]+)\}/g, (_, key) =>
      language === 'fr' ? french[key] : translations[key][language],
    );
  /** The first that can be seen: a page may keep closed lists and spare fields. */
  const element = async (selector) => {
    // Queries afresh every 100 ms for up to 15 seconds, since the page may still be drawing or
    // replacing its elements.
    for (const deadline = Date.now() + 15_000; Date.now() < deadline; await wait(100)) {
      for (const each of await page.$$(inLanguage(selector))) if (await each.isVisible()) return each;
    }
    throw new Error(`nothing is ${inLanguage(selector)}`);
  };
  await page.goto(new URL(step.page, page.url()).href, { waitUntil: 'networkidle0' });
  for (const action of step.actions) {
    // An action is an object with one entry, such as `{ click: selector }`. A name not handled
    // below only waits until its element can be seen.
    const [[how, what]] = Object.entries(action);
    if (how === 'type') await page.keyboard.type(what);
    else if (how === 'press') await page.keyboard.press(what);
    else if (how === 'click') await (await element(what)).click();
    else if (how === 'scroll')
      await (await element(what)).evaluate((there) => there.scrollIntoView({ block: 'center' }));
    else await element(what);
    // The search of a list, and the opening of a dialog.
    await wait(400);
  }
  await wait(600);
  const arrows = [];
  // One after the other, because each arrow must keep clear of those before it.
  for (const { to } of step.arrows) arrows.push(arrowTo(await (await element(to)).boundingBox(), arrows));
  const file = join(top, 'screens', 'public', fileOf(name, language));
  mkdirSync(join(file, '..'), { recursive: true });
  await page.screenshot({ path: file, type: 'webp', quality: 60 });
  // Set only after the screenshot has succeeded. Each language writes under its own key, so the
  // parallel runs don't overwrite each other.
  places[language] = { ...places[language], [name]: arrows };
}

/** From a free place beside the element to its edge: [x1, y1, x2, y2]. */
function arrowTo(box, others) {
  const LENGTH = 70;
  const MARGIN = 25;
  // On a wide element the tip stays near the left, where its text begins. A box at (100, 100) of
  // 300 by 30 has its tip at x = 190, so the first candidate is [225, 200, 190, 130].
  const tipX = box.x + Math.min(box.width / 2, 90);
  const middle = box.y + Math.min(box.height / 2, 40);
  const below = box.y + box.height;
  // In order of preference: below, above, right, left, then two variants.
  const candidates = [
    [tipX + LENGTH / 2, below + LENGTH, tipX, below],
    [tipX + LENGTH / 2, box.y - LENGTH, tipX, box.y],
    [box.x + box.width + LENGTH, middle + LENGTH / 2, box.x + box.width, middle],
    [box.x - LENGTH, middle + LENGTH / 2, box.x, middle],
    [tipX - LENGTH / 2, below + LENGTH, tipX, below],
    [tipX + LENGTH, middle, tipX, middle],
  ];
  // Tests the arrow's start alone: more than 25 pixels from the picture's edges and from other
  // tips, and more than 50 from other starts.
  const isFree = ([x, y]) =>
    x > MARGIN &&
    y > MARGIN &&
    x < width - MARGIN &&
    y < height - MARGIN &&
    others.every(
      ([otherX, otherY, otherTipX, otherTipY]) =>
        Math.hypot(x - otherX, y - otherY) > 2 * MARGIN && Math.hypot(x - otherTipX, y - otherTipY) > MARGIN,
    );
  // If no place is free, the arrow goes below all the same, even if it overlaps another or leaves
  // the picture.
  return (candidates.find(isFree) ?? candidates[0]).map(Math.round);
}
