/*
 * Makes the program start at login, or stops it from doing so. On Windows the request goes to the
 * helper process, with the command as one text. Elsewhere a single file is the switch: one
 * function builds its path and text for macOS, another for the other desktops, and openAtLogin
 * writes or deletes that file, then reads it back to learn the outcome.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { startCommand } from '../program.ts';
import type { Helper } from './helper.ts';

/** Switches start at login on or off. Returns true if the system now has the wanted state. */
export async function openAtLogin(
  helper: Helper,
  name: string,
  dataFolder: string,
  wanted: boolean,
): Promise<boolean> {
  const command = [...startCommand(), '--data', dataFolder];
  if (process.platform === 'win32') {
    return helper.request('openAtLogin', {
      name,
      wanted,
      command: command.map((part) => `"${part}"`).join(' '),
    });
  }
  const item = process.platform === 'darwin' ? launchAgent(name, command) : autostart(name, command);
  try {
    if (wanted) {
      await mkdir(dirname(item.path), { recursive: true });
      await writeFile(item.path, item.text);
    } else await rm(item.path, { force: true });
  } catch {
    return false;
  }
  // A file that is missing or can't be read gives null here, which is the wanted state when
  // switching off.
  return (await readFile(item.path, 'utf8').catch(() => null)) === (wanted ? item.text : null);
}

function autostart(name: string, command: string[]) {
  // Quoted once for the command line, then once more as a text of the file.
  const quoted = command
    .map((part) => `"${part.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`)
    .join(' ');
  // A part a$b is "a\$b" after the first round and "a\\$b" in the file. A percent sign is doubled,
  // as a single one would start a field code.
  return {
    path: join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart', `${name}.desktop`),
    text: `[Desktop Entry]\nType=Application\nName=${name}\nExec=${quoted.replaceAll('\\', '\\\\')}\n`,
  };
}

function launchAgent(name: string, command: string[]) {
  // The ampersand goes first, or the one in &lt; would be escaped again.
  const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  return {
    path: join(homedir(), 'Library', 'LaunchAgents', `${name}.plist`),
    text: `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
  <key>Label</key><string>${escaped(name)}</string>
  <key>ProgramArguments</key><array>${command.map((part) => `<string>${escaped(part)}</string>`).join('')}</array>
  <key>RunAtLoad</key><true/>
</dict></plist>
`,
  };
}
