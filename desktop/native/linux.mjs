// The Linux side of helper.ts: answers each request with the programs of the user's desktop.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';

const packages = {
  zenity: 'zenity',
  'xdg-open': 'xdg-utils',
  xdotool: 'xdotool',
  xrandr: 'x11-xserver-utils',
  xmodmap: 'x11-xserver-utils',
  xclip: 'xclip',
};
const portal = ['org.freedesktop.portal.Desktop', '/org/freedesktop/portal/desktop'];
const running = new Set();
let shutdownDelay;
let sleepBlock;
/** The running xdotool, which takes one command a line, and the requests that wait for its answers. */
let hand;
const waiting = [];
/** The commands that release the keys and buttons that are held down. */
const held = new Set();
/** Keys without a meaning, by the letters that have taken them since the keyboard may lack them. */
const borrowedKeys = new Map();
let freeKeys;

const requests = {
  async openFiles({ many, ...options }) {
    const border = randomUUID(); // file names may hold any other separator, even line ends
    const chosen = await fileDialog(options, many ? ['--multiple', `--separator=${border}`] : []);
    return chosen === null ? [] : chosen.split(border);
  },
  chooseFolder: (options) => fileDialog(options, ['--directory']),
  saveFile: ({ name, ...options }) =>
    fileDialog(options, ['--save', '--confirm-overwrite', ...(name ? [`--filename=${name}`] : [])]),
  async showMessage({ title, text }) {
    const { code, complaint } = await run('zenity', [
      '--error',
      '--no-markup',
      `--title=${title}`,
      `--text=${text}`,
    ]).catch(() => run('kdialog', ['--title', title, '--error', text]));
    // 1 is a window that was closed without its button.
    if (code > 1 || /open display/i.test(complaint)) throw new Error(complaint.trim());
  },
  openAddress: ({ address }) => openWithDefaultProgram(address),
  openPath: ({ path }) => openWithDefaultProgram(path),
  async showInFolder({ path }) {
    const shown = await callDesktop('org.freedesktop.FileManager1', '/org/freedesktop/FileManager1', [
      'org.freedesktop.FileManager1.ShowItems',
      JSON.stringify([pathToFileURL(path).href]),
      '',
    ]);
    if (shown === null) await openWithDefaultProgram(dirname(path));
  },
  async isDark() {
    const method = ['org.freedesktop.portal.Settings.Read', 'org.freedesktop.appearance', 'color-scheme'];
    return (await callDesktop(...portal, method))?.includes('uint32 1') ?? false;
  },
  async removableDrives() {
    const { output } = await run('lsblk', ['--json', '--list', '--output', 'MOUNTPOINT,HOTPLUG']);
    return JSON.parse(output)
      .blockdevices.filter(({ mountpoint, hotplug }) => mountpoint && hotplug)
      .map(({ mountpoint }) => mountpoint);
  },
  async watchTheme() {
    listen('--session', ...portal, (signal) => {
      if (signal.includes("'org.freedesktop.appearance', 'color-scheme'"))
        tell('watchTheme', signal.includes('uint32 1'));
    });
  },
  async watchSession() {
    // Without the delay the windows would be gone before they could save.
    const reason = ['--who=Vuzo', '--why=Enregistrement des saisies'];
    shutdownDelay = start('systemd-inhibit', ['--what=shutdown', '--mode=delay', ...reason, 'cat']);
    listen('--system', 'org.freedesktop.login1', '/org/freedesktop/login1', (signal) => {
      if (signal.includes('PrepareForShutdown (true')) tell('watchSession', null);
    });
  },
  async endSession() {
    shutdownDelay?.kill();
  },
  async keepAwake({ isWanted }) {
    sleepBlock?.kill();
    const reason = ['--who=Vuzo', '--why=D’autres postes travaillent avec cet ordinateur'];
    sleepBlock = isWanted ? start('systemd-inhibit', ['--what=idle:sleep', ...reason, 'cat']) : undefined;
  },

  async primaryScreen() {
    const { output } = await run('xrandr', ['--listactivemonitors']);
    const found = [...output.matchAll(/^ *\d+: \+?(\*?)\S+ (\d+)\/\d+x(\d+)\/\d+\+(-?\d+)\+(-?\d+)/gm)];
    if (!found.length) throw new Error('there is no screen');
    const index = Math.max(
      found.findIndex(([, isPrimary]) => isPrimary),
      0,
    );
    const [width, height, left, top] = found[index].slice(2).map(Number);
    return { width, height, left, top, number: found.length > 1 ? index + 1 : null };
  },
  pointer: () => tellHand([]),
  moveMouse: ({ x, y }) => tellHand([`mousemove -- ${whole(x)} ${whole(y)}`]),
  mouseButton: ({ button, down }) => press('mouse', whole(button), down),
  key: ({ key, down }) => press('key', key, down),
  scroll: ({ dx, dy }) => tellHand([...clicks(dy, 5, 4), ...clicks(dx, 7, 6)], []),
  async typeText({ text }) {
    for (const letter of text) await tellHand([`key --clearmodifiers --delay 4 ${await keyOf(letter)}`], []);
  },
  async readClipboard() {
    const options = ['-selection', 'clipboard', '-out', '-target', 'UTF8_STRING'];
    // The program from which the text was copied hands it out, and may hang.
    const { code, output } = await run('xclip', options, { timeout: 1000 });
    if (code === null) throw new Error('the clipboard doesn’t answer');
    return code === 0 ? output : '';
  },
  async writeClipboard({ text }) {
    // It stays in the background for as long as the text can be pasted.
    const child = spawn('xclip', ['-selection', 'clipboard', '-in'], { stdio: ['pipe', 'ignore', 'ignore'] });
    child.stdin.on('error', () => {});
    child.stdin.end(text);
    if (await ended(child, 'xclip')) throw new Error('the clipboard can’t be written');
  },
};

createInterface({ input: process.stdin })
  .on('line', (line) => answer(JSON.parse(line)))
  .on('close', async () => {
    // Whoever held a key down has gone.
    if (held.size) await tellHand([...held]).catch(() => {});
    const returned = [...borrowedKeys.values()].flatMap((key) => ['-e', `keycode ${key} =`]);
    if (returned.length) await run('xmodmap', returned).catch(() => {});
    for (const child of running) child.kill();
    process.exit();
  });

// One that ends the back end may reach this process too, which has keys to release first.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {});

async function answer({ id, name, input }) {
  const reply = await requests[name](input).then(
    (answer) => ({ id, answer }),
    (error) => ({ id, error: error.message }),
  );
  process.stdout.write(`${JSON.stringify(reply)}\n`);
}

async function press(what, name, down) {
  if (!/^\w+$/.test(name)) throw new Error('there is no such key');
  const release = `${what}up ${name}`;
  if (down) held.add(release);
  await tellHand([down ? `${what}down ${name}` : release]);
  if (!down) held.delete(release);
}

/**
 * Returns the pointer's place once the commands have been carried out. A window that closes under the pointer ends
 * xdotool, and with it what waits: a key would stay down. `again` leaves out what must not happen twice.
 */
const tellHand = (commands, again = commands) => askHand(commands).catch(() => askHand(again));

function askHand(commands) {
  return new Promise((resolve, reject) => {
    hand ??= startHand();
    waiting.push({ resolve, reject });
    hand.stdin.write([...commands, 'getmouselocation\n'].join('\n'));
  });
}

function startHand() {
  const started = start('xdotool', ['-']);
  let complaint = '';
  started.stdin.on('error', () => {}); // its end tells the callers
  started.stderr.on('data', (text) => {
    complaint = String(text).trim();
  });
  createInterface({ input: started.stdout }).on('line', (line) => {
    const [, x, y] = /^x:(-?\d+) y:(-?\d+)/.exec(line) ?? [];
    if (x) waiting.shift()?.resolve({ x: Number(x), y: Number(y) });
  });
  void ended(started, 'xdotool')
    .then(() => new Error(complaint || 'xdotool has ended'))
    .catch((error) => error)
    .then((error) => {
      hand = undefined;
      for (const { reject } of waiting.splice(0)) reject(error);
    });
  return started;
}

const whole = (value) => Math.round(Number(value)) || 0;

function clicks(steps, forwards, backwards) {
  const times = Math.max(1, whole(Math.abs(steps)));
  return steps ? [`click --repeat ${times} --delay 4 ${steps > 0 ? forwards : backwards}`] : [];
}

const namedKeys = { '\b': 'BackSpace', '\t': 'Tab', '\n': 'Return', '\r': 'Return' };

/** By its number, so that no text is taken for an option or a command. */
async function keyOf(letter) {
  const name = namedKeys[letter] ?? `U${letter.codePointAt(0).toString(16).padStart(4, '0')}`;
  if (letter < '\x7f') return name;
  if (!borrowedKeys.has(letter)) {
    freeKeys ??= [...(await run('xmodmap', ['-pke'])).output.matchAll(/^keycode +(\d+) = *$/gm)];
    const [, key] = freeKeys.pop() ?? [];
    if (!key) return name;
    // Twice, or it would be the capital with the shift key only.
    await run('xmodmap', ['-e', `keycode ${key} = ${name} ${name}`]);
    borrowedKeys.set(letter, key);
    await wait(100); // programs are slow to notice
  }
  return borrowedKeys.get(letter);
}

async function fileDialog({ title, filters = [] }, options) {
  const { code, output, complaint } = await run('zenity', [
    '--file-selection',
    ...(title ? [`--title=${title}`] : []),
    ...options,
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${extensions.map(pattern).join(' ')}`),
  ]);
  if (code === 0) return output.replace(/\n$/, '');
  if (/open display/i.test(complaint)) throw new Error('there is no display to show a dialog on');
  if (code === 1) return null;
  throw new Error(complaint.trim() || `zenity ended with ${code}`);
}

/** zenity tells capitals from small letters. */
function pattern(extension) {
  if (extension === '*') return '*';
  return `*.${extension.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`;
}

const openFailures = {
  2: 'the file does not exist',
  3: 'no program is installed for it',
  4: 'its program could not open it',
};

/** Detached, because on some desktops xdg-open waits until the program exits. */
async function openWithDefaultProgram(target) {
  const opener = spawn('xdg-open', [target], { detached: true, stdio: 'ignore' });
  const code = await Promise.race([ended(opener, 'xdg-open'), wait(3000, 0)]);
  if (code !== 0) throw new Error(openFailures[code] ?? `xdg-open ended with ${code}`);
}

/** Calls a desktop service, and returns null if the desktop has no such service. */
async function callDesktop(destination, object, [method, ...values]) {
  const target = ['--dest', destination, '--object-path', object, '--method', method];
  const options = ['call', '--session', '--timeout', '3', ...target, ...values];
  const { code, output } = await run('gdbus', options).catch(() => ({ code: null }));
  return code === 0 ? output : null;
}

/** Passes each signal of a service to the listener as a line, if the service exists. */
function listen(bus, destination, object, hear) {
  const monitor = start('gdbus', ['monitor', bus, '--dest', destination, '--object-path', object]);
  createInterface({ input: monitor.stdout }).on('line', hear);
}

function tell(event, value) {
  process.stdout.write(`${JSON.stringify({ event, value })}\n`);
}

async function run(program, options, limits) {
  const child = start(program, options, limits);
  const texts = Promise.all(
    [child.stdout, child.stderr].map((stream) => stream.setEncoding('utf8').toArray()),
  );
  const code = await ended(child, program);
  const [output, complaint] = await texts;
  return { code, output: output.join(''), complaint: complaint.join('') };
}

/** Starts a child process that ends with this one. */
function start(program, options, limits) {
  // CHARSET: without it these programs write accents as question marks in a plain C locale
  const child = spawn(program, options, { env: { ...process.env, CHARSET: 'UTF-8' }, ...limits });
  running.add(child);
  child.on('close', () => running.delete(child)).on('error', () => running.delete(child));
  return child;
}

function ended(child, program) {
  return new Promise((resolve, reject) => {
    child.on('exit', resolve);
    child.on('error', (error) => {
      const isMissing = error.code === 'ENOENT';
      reject(
        isMissing ? new Error(`${program} is missing: install the package ${packages[program]}`) : error,
      );
    });
  });
}
