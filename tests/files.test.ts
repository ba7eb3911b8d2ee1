import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import type { Frame, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database, insert } from '#backend/core/database.ts';
import { type Part, word97Document } from '#backend/documents/word/testing.ts';
import { pdfFromTextPages } from '#backend/files/files.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Application } from './application.ts';
import { startServer, startWorkstation } from './practice.ts';
import { testPrinter } from './printer.ts';

// Everything happens at a client workstation, so the bytes travel the whole way.
const printer = testPrinter();
let server: Application;
let workstation: Application;
let db: Database;
let page: Page;
beforeAll(async () => {
  const port = await freePort();
  [server, workstation] = await Promise.all([startServer(port), startWorkstation(port)]);
  db = new Database(join(server.data, 'multi-corvan-tide', '90000001', 'db.db'));
  page = await workstation.openPage('/patients/patient-search');
});
afterAll(async () => {
  db?.close();
  printer.remove();
  await Promise.all([workstation?.stop(), server?.stop()]);
});

const shows = (text: string, within = '') => page.waitForSelector(`${within} ::-p-text(${text})`);
const click = (selector: string) => page.locator(selector).click();
const go = (path: string) => page.goto(new URL(path, page.url()).href);
const stored = <Value>(read: () => Value) => expect.poll(read);
const PREVIEW = '[data-document-preview]';

async function closeDialog(): Promise<void> {
  await page.waitForSelector('[role=dialog]:focus-within');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
}

function onDisk(name: string, bytes: Uint8Array | string): string {
  const folder = join(workstation.data, 'dropped');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

async function drop(name: string, bytes: Uint8Array | string): Promise<void> {
  const session = await page.createCDPSession();
  const data = { items: [], files: [onDisk(name, bytes)], dragOperationsMask: 1 };
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    session.send('Input.dispatchDragEvent', { type, x: 600, y: 60, data });
  await drag('dragEnter');
  await drag('dragOver');
  await shows('Déposez les fichiers');
  await drag('drop');
}

/** What a plain field gets if somebody copies the whole letter. */
const copyAll = (letter: Frame) =>
  letter.evaluate(() => {
    getSelection()!.selectAllChildren(document.body);
    const copied = new ClipboardEvent('copy', { clipboardData: new DataTransfer() });
    document.dispatchEvent(copied);
    return copied.clipboardData!.getData('text/plain');
  });

const flatWord = `<pkg:package xmlns:pkg="http://schemas.microsoft.com/office/2006/xmlPackage">
<pkg:part pkg:name="/_rels/.rels"><pkg:xmlData>
<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1"
Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/>
</Relationships></pkg:xmlData></pkg:part><pkg:part pkg:name="/word/document.xml"><pkg:xmlData>
<document xmlns="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><body>
<p><r><t>Concerne : </t></r><fldSimple instr="MERGEFIELD Nom"><r><t>Mme Weber</t></r></fldSimple></p>
<tbl><tr><sdt><sdtContent><tc><tcPr><shd fill="000000"/></tcPr><p><r><t>Morphine</t></r></p></tc></sdtContent></sdt>
<tc><tcPr><shd fill="000000"/></tcPr><p><r><rPr><highlight val="yellow"/></rPr><t>1</t><noBreakHyphen/><t>2</t><br type="page"/><t>5 jours</t></r></p></tc></tr></tbl>
<p><hyperlink><ins><r><rPr><dstrike/><u val="single"/></rPr><t>Aspirine</t></r></ins></hyperlink><r><pict><group><shape><textbox>
<txbxContent><p><r><t>Allergie</t></r></p></txbxContent></textbox></shape></group></pict></r></p>
<p><r><pict><shape style="position:absolute;width:90pt;height:30pt"><textbox><txbxContent><p><r><t>Pénicilline</t></r></p>
</txbxContent></textbox></shape></pict></r><r><rPr><color val="FF0000"/><shd fill="000000"/></rPr><t>À jeun</t></r></p></body></document></pkg:xmlData></pkg:part></pkg:package>`;

test('a dropped letter is shown, printed whole, described and deleted', async () => {
  await page.keyboard.type('thill');
  await page.keyboard.press('Enter');
  await page.waitForSelector('button[aria-label="Ajouter un fichier"]');
  await drop(
    'Lettre.pdf',
    await pdfFromTextPages(Array.from({ length: 9 }, (_, at) => [`Feuille ${at + 1}`])),
  );
  await page.waitForSelector(`${PREVIEW} [aria-label="Page 1 sur 9"] canvas`);
  await page.keyboard.press('PageDown');
  await page.waitForFunction((preview) => document.querySelector(preview)!.scrollTop > 0, {}, PREVIEW);
  printer.works();
  await click('[role=dialog] button[aria-label=Imprimer]');
  await shows('envoyé à l’imprimante');
  expect((await printer.sheets()).at(-1)).toBe('Feuille 9');
  await click('[role=dialog] button[aria-label=Fermer]');

  await click('ol[aria-label=Historique] button[aria-label$=Lettre]');
  await click('[role=menuitem] ::-p-text(Modifier)');
  await page.waitForSelector('[role=dialog] input:focus');
  db.run`UPDATE files SET description = 'Note d’un confrère, entre-temps'`;
  await page.keyboard.type('Avis du cardiologue\n');
  await shows('entre-temps', 'ol[aria-label=Historique]');
  // It is found by its file's name, and by the text that was read from it.
  db.run`UPDATE files SET content = 'Pas de sarcoïdose' WHERE title = 'Avis du cardiologue'`;
  await click('[data-history-search]');
  for (const words of ['lettre.pdf', 'sarcoidose']) {
    await page.locator('input[placeholder^=Rechercher]').fill(words);
    await page.waitForSelector('ol[aria-label=Historique] mark');
  }
  await click('[aria-label="Fermer la recherche"]');
  await click('ol[aria-label=Historique] button[aria-label$=cardiologue]');
  await click('[role=menuitem] ::-p-text(Supprimer)');
  await click('[role=dialog] button ::-p-text(Supprimer)');
  await shows('Rien pour l’instant');
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a document that was filed with the wrong patient is moved, once the other one’s birth date is shown', async () => {
  const anna = insert(db, 'patients', {
    ...{ uuid: 'anna', title: 'Mme', surname: 'Weber', name: 'Anna', address: '' },
    matricule: '1985031512349',
  });
  await drop('Radio.pdf', await pdfFromTextPages([['Thorax']]));
  await page.waitForSelector(`${PREVIEW} canvas`);
  await click('[role=dialog] button[aria-label=Fermer]');
  await click('ol[aria-label=Historique] button[aria-label$=Radio]');
  await click('[role=menuitem] ::-p-text(Déplacer)');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('weber');
  await page.waitForSelector('[role=option]');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog] ::-p-text(15/03/1985)');
  await click('[role=dialog] button ::-p-text(Déplacer)');
  await shows('Rien pour l’instant');
  expect(db.value`SELECT patient_id FROM files WHERE name = 'Radio.pdf'`).toBe(anna);
});

/** A page as a fax of normal quality sends it, with half as many dots down as across, and one as a scanner does. */
const fax = Buffer.from(
  `SUkqABoAAAAmoMn/J1f////j//////ABABAMAAABAwABAAAAMAAAAAEBAwABAAAAIAAAAAIBAwABAAAAAQAAAAMBAwABAAAABAAAAAYBAwABAAAA
AQAAABEBBAABAAAACAAAABYBAwABAAAAIAAAABcBBAABAAAAEgAAABoBBQABAAAAsAAAABsBBQABAAAAuAAAABwBAwABAAAAAQAAACgBAwABAAAA
AgAAAOQAAADMAAAAAQAAAGIAAAABAAAASUkqACQAAAB4nPv/fwQCBjQwqp6+6kfBKBgFgwIAAF1aeswADAAAAQMAAQAAADAAAAABAQMAAQAAACAA
AAACAQMAAQAAAAgAAAADAQMAAQAAAAgAAAAGAQMAAQAAAAEAAAARAQQAAQAAAMgAAAAWAQMAAQAAACAAAAAXAQQAAQAAABsAAAAaAQUAAQAAAHoB
AAAbAQUAAQAAAIIBAAAcAQMAAQAAAAEAAAAoAQMAAQAAAAIAAAAAAAAAzAAAAAEAAABiAAAAAQAAAAAAAAAAAA==`,
  'base64',
);

/** A grey page of 40 by 20 dots, whose upper half is black. */
function greyTiff(bits: number, orientation: number): Buffer {
  const size = (20 * 40 * bits) / 8;
  const tags = [
    [256, 40],
    [257, 20],
    [258, bits],
    [259, 1],
    [262, 1],
    [273, 8],
    [274, orientation],
    [277, 1],
    [278, 20],
    [279, size],
  ];
  const directory = Buffer.alloc(2 + 12 * tags.length + 4);
  directory.writeUInt16LE(tags.length);
  for (const [index, [tag, value]] of tags.entries()) {
    const at = 2 + 12 * index;
    directory.writeUInt16LE(tag!, at);
    directory.writeUInt16LE(4, at + 2);
    directory.writeUInt32LE(1, at + 4);
    directory.writeUInt32LE(value!, at + 8);
  }
  const head = Buffer.from('49492a0000000000', 'hex');
  head.writeUInt32LE(8 + size, 4);
  return Buffer.concat([head, Buffer.alloc(size / 2), Buffer.alloc(size / 2, 255), directory]);
}

test('each file is shown or explained, and none of them runs', async () => {
  const letter = await pdfFromTextPages([['Lettre']]);
  const locked = await PDFDocument.load(letter);
  locked.encrypt({ userPassword: 'secret', ownerPassword: 'secret' });
  for (const [name, bytes, text] of [
    ['cut.pdf', letter.subarray(0, 200), 'endommagé ou incomplet'],
    ['Compte rendu Dr. Muller', letter.subarray(0, 200), 'endommagé ou incomplet'],
    ['locked.pdf', await locked.save(), 'protégé par un mot de passe'],
    ['doctype.xml', '<!DOCTYPE a [<!ENTITY b "c">]><a>&b;</a>', 'pas un résultat de laboratoire lisible'],
    ['page.html', '<script>document.title = "ran"</script>', 'document.title'],
    ['old.doc', Buffer.from('d0cf11e0a1b11ae1'.repeat(100), 'hex'), 'Word est illisible'],
    ['row.doc', word97Document(['Latex\x07\x07X\x07'], ['\x07', '', '172401']), 'Certains contenus'],
    ['tabs.doc', word97Document(['Latex\t\tX', '', '0dc6080002810f26160000']), 'Certains contenus'],
    [
      'blanks.doc',
      word97Document(['Allergie     Oui  Non\rLatex         X\rIode    X']),
      'Certains contenus',
    ],
    ['inserted.xml', flatWord.replace('<body>', '<body><altChunk/>'), 'Certains contenus peuvent manquer'],
    ['unknown.xml', flatWord.replace('<t>Morphine</t>', '<new><t>Morphine</t></new>'), 'Certains contenus'],
    ['archive.zip', 'PK', 'n’affiche pas les fichiers'],
    ['circle.tif', Buffer.from('49492a00080000000000080000000000', 'hex'), 'image est illisible'],
    ['grey.tif', greyTiff(12, 1), 'La page 1 est illisible'],
  ] as const) {
    await drop(name, bytes);
    await shows(text, PREVIEW);
    await closeDialog();
  }
  await drop('word.xml', flatWord);
  const frame = await (await page.waitForSelector(`${PREVIEW} iframe`, { visible: true }))!.contentFrame();
  // biome-ignore lint/performance/useDomNodeTextContent: a line break must part two numbers
  const lines = await frame!.$eval('section.docx', (sheet) => sheet.innerText.split(/\s*\n\s*/));
  expect(await page.$$(`${PREVIEW} [role=alert]`)).toEqual([]);
  expect(lines).toEqual([
    'Concerne : Mme Weber',
    'Morphine',
    '1‑2',
    '5 jours',
    'Aspirine',
    'Allergie',
    'Pénicilline',
    'À jeun',
  ]);
  expect(await copyAll(frame!)).toContain('\nMorphine | 1‑2\n5 jours\n');
  // A text box and the text that flows around it in Word don't cover each other.
  const [box, beside] = await frame!.$$eval('p:has(svg) span:not(:has(*))', (words) =>
    words.map((word) => word.getBoundingClientRect().toJSON()),
  );
  expect(box.bottom).toBeLessThanOrEqual(beside.top + 3);
  expect(await frame!.$eval('a span', (word) => getComputedStyle(word).textDecorationLine)).toBe(
    'line-through',
  );
  await closeDialog();

  // Columns that were made with the tab key, and figures that end at a tab stop of the paragraph.
  const line = (text: string, stops = '') =>
    `<p><pPr><tabs>${stops}</tabs></pPr><r>${text.replace(/[^\t]+/g, '<t>$&</t>').replaceAll('\t', '<tab/>')}</r></p>`;
  const cell = (...texts: string[]) => `<tc>${texts.map((text) => line(text)).join('')}</tc>`;
  const rightStops = '<tab val="right" pos="4000"/><tab val="right" pos="6000"/>';
  const wideStops = '<tab val="left" pos="8000"/><tab val="left" pos="9000"/><tab val="left" pos="99999"/>';
  const form = [
    ...[line('\t\t\t\t\t\t\tOui\t\tNon'), line('Allergie à la pénicilline\t\t\t\tX')],
    ...[line('Potassium\t3,1\t4,0', rightStops), line('Sodium\t\t140', rightStops)],
    // From a wider page: only what has no place on this one goes on below.
    ...[line('Asthme\tjamais', wideStops), line('Iode\tparfois\t\tpeu', wideStops)],
    // A letter beside its senders.
    `<tbl><tr>${cell('Dr A', 'Dr B')}${cell('Bonjour', 'Fer', 'Zinc')}</tr></tbl>`,
    '<sectPr><pgSz w="11906" h="16838"/><pgMar left="1417" right="1417"/></sectPr>',
  ];
  await drop('columns.xml', flatWord.replace(/(?<=<body>).*(?=<\/body>)/s, form.join('')));
  const tabbed = await (await page.waitForSelector(`${PREVIEW} iframe`, { visible: true }))!.contentFrame();
  const edges = await tabbed!.$eval('section', (sheet) => {
    const nodes = document.createTreeWalker(sheet, NodeFilter.SHOW_TEXT);
    const range = document.createRange();
    const found: Record<string, { left: number; right: number }> = {};
    while (nodes.nextNode()) {
      range.selectNodeContents(nodes.currentNode);
      const { left, right } = range.getBoundingClientRect();
      found[nodes.currentNode.textContent!] = { left, right };
    }
    return found;
  });
  expect(edges.X!.left).toBeCloseTo(edges.Oui!.left, 0);
  expect(edges['140']!.right).toBeCloseTo(edges['4,0']!.right, 0);
  expect(edges.parfois!.left).toBeCloseTo(edges.jamais!.left, 0);
  expect(edges.peu!.right).toBeLessThan(edges.parfois!.right);
  expect(await copyAll(tabbed!)).toMatch(/Dr A; Dr B \| Bonjour\n+Fer\n+Zinc/);
  await closeDialog();

  // A row of three cells.
  const rowEnd: Part = ['\x07', '', '17240108d60a00030000d007a00f7017'];
  await drop(
    'letter.doc',
    word97Document(
      ...([['Amlodipine', '370801'], [' 62,5 '], ['(', '096a01006df0'], ['g\r']] satisfies Part[]),
      ...([['Question\x07Oui\x07Non\x07'], rowEnd] satisfies Part[]),
      // Somebody has pressed Enter after "Latex".
      ...([['Latex\r', '', '162401'], ['\x07\x07X\x07'], rowEnd] satisfies Part[]),
      ...([['\x07\x07\x07'], rowEnd] satisfies Part[]),
      ...([[`Tension\x07${'120/80 '.repeat(20)}\x07\x07`], rowEnd, ['_'.repeat(120)]] satisfies Part[]),
      ['\rNom :    Weber\rNé le :    1950\rMotif :    toux\rElle va mieux.  Merci.  À bientôt.'],
      ['\rQuestion\t\t\tOui\rLatex\t\t\t\tX'],
    ),
  );
  const old = await (await page.waitForSelector(`${PREVIEW} iframe`, { visible: true }))!.contentFrame();
  expect(await old!.$eval('section', (sheet) => sheet.innerHTML)).toMatch(
    /^<s>Amlodipine<\/s> 62,5 μg\n<table>/,
  );
  // An empty row has its height.
  const heights = await old!.$$eval('tr', (rows) => rows.map((row) => row.offsetHeight));
  expect(Math.min(...heights)).toBe(heights[0]);
  const places = await old!.$$eval('td', (cells) =>
    cells.map((cell) => [cell.textContent, cell.getBoundingClientRect().left] as const),
  );
  expect(new Map(places).get('X')).toBe(new Map(places).get('Non'));
  // Columns that somebody has typed with the tab key stand as in the letter, too.
  const typed = await old!.$eval('section', ({ childNodes }) =>
    [...childNodes].slice(-4).flatMap((line) => {
      const range = document.createRange();
      range.selectNodeContents(line);
      range.setStart(line, line.textContent!.lastIndexOf('\t') + 1);
      return line.textContent!.trim() ? range.getBoundingClientRect().left : [];
    }),
  );
  expect(new Set(typed).size).toBe(1);
  expect(await copyAll(old!)).toContain('\nLatex |  | X\n');
  // Neither a long list nor a line makes the page wider than paper.
  expect(await old!.$eval('section', (sheet) => sheet.style.getPropertyValue('--on-paper'))).toBe('1');
  expect(await page.$$(`${PREVIEW} [role=alert]`)).toEqual([]);
  await closeDialog();

  await drop('fax.tif', fax);
  await page.waitForSelector(`${PREVIEW} [aria-label="Page 2 sur 2"] canvas`);
  const sheet = await page.waitForSelector(`${PREVIEW} [aria-label="Page 1 sur 2"] canvas`);
  expect(await sheet!.evaluate(({ width, height }) => height / width)).toBeCloseTo((32 / 48) * (204 / 98), 1);
  await closeDialog();

  // Scanned on its side: what was above stands at the right.
  await drop('turned.tif', greyTiff(8, 6));
  const turned = await page.waitForSelector(`${PREVIEW} [aria-label="Page 1 sur 1"] canvas`);
  expect(
    await turned!.evaluate((canvas) => {
      const { width, height } = canvas as HTMLCanvasElement;
      const context = (canvas as HTMLCanvasElement).getContext('2d')!;
      const greyAt = (x: number) => context.getImageData(x * width, height / 2, 1, 1).data[0];
      return [Math.round(height / width), greyAt(0.2), greyAt(0.8)];
    }),
  ).toEqual([2, 255, 0]);
  await closeDialog();

  await drop('empty.pdf', '');
  await shows('Ce fichier est vide', '[role=alert]');
  expect(db.value`SELECT count(*) FROM files`).toBe(20);
});

test('an incoming document is filed by keyboard, and a lab result makes its patient', async () => {
  await drop(
    'result.xml',
    `<File><Record><Header><SSNPatient>1893120105732</SSNPatient></Header><Body><Patient><Person>
    <LastName>Reding</LastName><FirstName>Zoé</FirstName></Person></Patient></Body></Record></File>`,
  );
  await shows('Résultats de laboratoire', PREVIEW);
  db.script(`
    UPDATE files SET patient_id = NULL, source = 'regibox', created_at = '2020-01-01' WHERE name = 'result.xml';
    UPDATE files SET patient_id = NULL, content = 'Texte lu' WHERE name = 'page.html';
    INSERT INTO notifications (file_id) SELECT id FROM files WHERE patient_id IS NULL`);
  await go('/notifications');
  await page.waitForSelector('[role=grid]:focus');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.waitForSelector('input[aria-label="Rechercher le patient"]:focus');
  await page.keyboard.type('muller\n');
  await page.waitForSelector('[role=dialog] button[type=submit]:enabled');
  // Another name that isn't chosen must not leave it with the first.
  await page.keyboard.type('thill');
  await click('[role=dialog] button[type=submit]');
  const told = await shows('Choisissez dans la liste', '[role=dialog]');
  const isCovered = await told!.evaluate((line) => {
    const { x, bottom } = line.getBoundingClientRect();
    return document.elementFromPoint(x + 9, bottom - 3) !== line;
  });
  expect(isCovered).toBe(false);
  // Nor may a payment begin for the first.
  await page.waitForSelector('[role=dialog] button[title="Facturer WTS11"]:disabled');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog] button[title="Facturer WTS11"]:enabled');
  await page.keyboard.press('Tab');
  await page.keyboard.type('Courrier\n');
  await shows('621 000 001', '[role=dialog]');
  expect(db.get`SELECT patient_id, content FROM files WHERE title = 'Courrier'`).toEqual({
    patient_id: 1,
    content: 'Texte lu',
  });
  await page.waitForSelector('[role=dialog] button[type=submit]:disabled:not([data-loading])');
  await closeDialog();
  await page.waitForSelector('[role=grid]:focus');
  await page.keyboard.press('Space');
  await click('main button ::-p-text(Marquer comme lu)');
  await page.waitForSelector('[role=grid][aria-rowcount="2"]');

  await page.locator('tr:has(button[aria-label="Créer le patient"])').click({ offset: { x: 60, y: 10 } });
  await page.waitForSelector('input[aria-label="Rechercher le patient"]:focus');
  await page.keyboard.type('reding');
  await click('[role=dialog] button[aria-label="Créer le patient"]');
  const card = '[role=dialog] form:has(input[value="Zoé"])';
  // A colleague is quicker.
  db.run`UPDATE files SET patient_id = 1 WHERE name = 'result.xml'`;
  await page.locator(`${card} select`).fill('Madame');
  // A newborn's result has his mother's number.
  await page.locator('::-p-aria([name="Matricule"][role="textbox"])').click({ count: 3 });
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Tab');
  await page.keyboard.type('1/12/26');
  await page.keyboard.press('Tab');
  await click(`${card} button[type=submit]`);
  await shows('Quelqu’un vient de classer ce document');
  expect(db.value`SELECT patient_id FROM files WHERE name = 'result.xml'`).toBe(1);
  // The name that was typed to find her holds nothing back any more.
  expect(await page.$('::-p-text(Choisissez dans la liste)')).toBeNull();
});

test('a stamp is cropped, saved without its white, and a new label is made', async () => {
  await go('/settings/document-signature');
  const stamp = `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100">
    <rect width="200" height="100" fill="white"/><circle cx="100" cy="50" r="30"/></svg>`;
  await (await page.waitForSelector('input[type=file]'))!.uploadFile(onDisk('stamp.svg', stamp));
  await click('button ::-p-text(Recadrer)');
  await page.waitForSelector('img[alt="Aperçu du cachet"]');
  await click('label ::-p-text(fond blanc)');
  await click('main button ::-p-text(Enregistrer)');
  await shows('Le réglage est enregistré');
  const pixels = await page.$eval('img[alt="Aperçu du cachet"]', (image) => {
    const context = new OffscreenCanvas(180, 90).getContext('2d')!;
    context.drawImage(image, 0, 0);
    return [image.naturalWidth, ...[1, 90].map((x) => context.getImageData(x, 45, 1, 1).data[3])];
  });
  expect(pixels).toEqual([180, 0, 255]);

  await go('/practice/file-labels');
  await click('button:enabled ::-p-text(Ajouter un type)');
  await page.waitForSelector('tbody input:focus');
  await page.keyboard.type('Ophtalmologie\n');
  await shows('Choisissez une icône');
  await click('tbody tr:last-child button[aria-label=Icône]');
  await page.locator('input[aria-label^="Rechercher une icône"]').fill('eye');
  await page.waitForSelector('button[title=Heart]', { hidden: true });
  await click('button[title=Eye]');
  await click('button ::-p-text(Créer)');
  await stored(() => db.get`SELECT icon, sort_order FROM file_labels WHERE id = 4`).toEqual({
    icon: 'IconEye',
    sort_order: 40,
  });
});

test('a form that was filled in with another program is in the record after one click, also after a restart', async () => {
  printer.put('xdg-open', `fs.writeFileSync(process.argv[2], 'filled in')`);
  await go('/patients/patient-search');
  await page.waitForSelector('input:focus');
  await page.keyboard.type('thill');
  await page.keyboard.press('Enter');
  await page.waitForSelector('button[aria-label="Ajouter un fichier"]');
  await drop('Formulaire.txt', 'empty');
  await click('[role=dialog] button[aria-label="Ouvrir dans un autre programme"]');
  await shows('Thill Jos · «');

  await workstation.kill();
  await workstation.start();
  page = await workstation.openPage('/patients/patient-search');
  await click('button ::-p-text(Ajouter au dossier)');
  await shows('est dans le dossier');
  await page.waitForFunction(() => !document.body.textContent!.includes('a été modifié'));
  const forms = db.all`SELECT patient_id AS patient, source FROM files WHERE name = 'Formulaire.txt' ORDER BY id`;
  expect(forms).toEqual([
    { patient: 2, source: 'upload' },
    { patient: 2, source: 'upload' },
  ]);
});
