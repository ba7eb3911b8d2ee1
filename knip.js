import { basename } from 'node:path';
import { testTools } from './tools/setup.mjs';

export default {
  entry: [
    'backend/main.ts',
    'backend/**/*.{worker,child}.ts',
    'resources/mcp/mcpBridge.cjs',
    'desktop/native/{linux.mjs,macos.js,keyring-process.cjs}',
    'screens/main.tsx',
    'screens/public/*.js',
    'stand-ins/{demo,companion/companion}.ts',
    'tools/{nomenclature.mjs,package.mjs,summary-template.ts}',
    'web/{main,practice,socket,stand-in,tasks-in-page,worker}.ts',
    'web/{node/**/*.ts,public/*.js}',
    '**/*.{bench.ts,fixture.ts,fixture.tsx}',
    '**/testing-process.ts',
  ],
  ignoreExportsUsedInFile: true,
  // Whoever starts a program in a test adds it to the test tools, which `npm test` installs.
  ignoreBinaries: [
    ...Object.keys(testTools).map((program) => basename(program)),
    ...['apt-get', 'mount', 'umount', 'lp', 'lpstat', 'xattr', 'xdg-open'],
    'wineboot', // comes with Wine, and fills the home folder as soon as somebody asks for its version
  ],
  compilers: {
    // knip finds the programs that "execFile" starts, but not those of its promisified form.
    ts: (text) =>
      text
        .replace(
          /^const (\w+) = promisify\(execFile\);/gm,
          "import { execFile as $1 } from 'node:child_process';",
        )
        .replaceAll('promisify(execFile)(', 'execFile('),
  },
  ignoreIssues: {
    // Used in ways that knip can't follow.
    'backend/app/app.ts': ['exports'],
    'screens/data/bridge.ts': ['exports'],
    'web/**': ['duplicates'],
    'rules/{rules,nomenclature}.ts': ['exports', 'types'], // the engine's public API, of which the screens use a part
  },
  ignoreDependencies: [
    '@anthropic-ai/mcpb', // a test runs its program
    '@napi-rs/keyring', // loaded by path in a child process
    // The web demo has them in place of Node.js's own modules of the same names.
    'buffer',
    'events',
    'util',
  ],
};
