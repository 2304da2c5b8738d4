import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { codeOfProject } from './project-code.ts';

const cwd = realpathSync(mkdtempSync(join(tmpdir(), 'beside-')));
const shop = join(cwd, 'shop');
for (const folder of [shop, join(cwd, 'plain')]) mkdirSync(folder);
symlinkSync('shop', join(cwd, 'link'));
symlinkSync(tmpdir(), join(shop, 'out'));
writeFileSync(join(cwd, 'package.json'), '{ "workspaces": ["shop"] }');

type Env = Record<string, string>;
const bash = (script: string, ...given: string[]) => ['bash', '-c', script, ...given];

test.each<[argv: string[], env?: Env]>([
  [['git', 'commit', '-m', 'shop']],
  [['git', '-c', 'user.name=me', 'add', 'shop/list']],
  [['git', 'push', '-u', 'origin', 'shop']],
  [['gh', 'pr', 'create', '--title', 'shop', '--body-file', 'shop/list']],
  [['rg', 'bread', 'shop']],
  [['npm', 'run', 'shop']],
  [['npm', 'test', '--', '-w']],
  [['cp', '-r', 'shop', 'copy']],
  [bash('cp -r shop copy && cat "$PWD/shop/list" 2>&1 | grep bread')],
  [bash('cat "$1"', 'bash', 'shop/list')],
  [bash(`git add shop; git commit -m "Fix the shop (again); it's #3" && git push`)],
  [['node', 'tool.js'], { TITLE: 'shop', PLACE: 'https://shop.test/shop', PATH: `${process.env.PATH}:/usr/games` }],
])('outside a project, commands that only read it can run: %j %j', async (argv, env = {}) => {
  expect(await codeOfProject([shop], { cwd, argv, env })).toBeNull();
});

test.each<[argv: string[], env?: Env]>([
  [['shop/tool']],
  [['node', 'shop/tool.js']],
  [['node', 'link/tool.js']],
  [['node', 'shop/out/tool.js']],
  [['node', '--require=./shop/tool.js', '--version']],
  [['node', '--eval=require("./shop/tool.js")']],
  [['npm', '--prefix', 'shop', 'test']],
  [['pnpm', '-C', 'shop', 'test']],
  [['uv', 'run', 'shop/tool.py']],
  [['npx', './shop']],
  [['rg', '--pre=shop/tool', 'bread']],
  [['git', '--git-dir=shop/.git', 'status']],
  [['git', '-c', 'core.pager=sh shop/tool', 'log']],
  [['git', 'clone', 'shop', 'copy']],
  [['git', 'push', '-f', 'shop', 'main']],
  [['git', 'fetch', 'origin', '--upload-pack=shop/tool']],
  [['git', 'rebase', '-x', 'shop/tool', 'main']],
  [['gh', 'extension', 'install', './shop']],
  [['bash', 'shop/tool.sh']],
  [['bash', '--rcfile', 'shop/tool.sh', '-ic', 'ls']],
  [['bash', '-c', '-l', 'cd shop && node tool.js']],
  [['bash', '-c', '--', 'cd "$PWD"/shop && node tool.js']],
  [bash('cd shop && git status')],
  [bash('git -C shop status')],
  [bash('git -C "$PWD/shop" status')],
  [bash('cat shop/tool.sh | sh')],
  [bash('echo "$(node shop/tool.js)"')],
  [bash('echo () { node shop/tool.js; }; echo')],
  [bash("ls # don't\nnode shop/tool.js # don't")],
  [bash('"$0" "$1"', 'node', 'shop/tool.js')],
  [['bash', '-c', 'ls'], { BASH_ENV: 'shop/tool.sh' }],
  [['bash', '-c', 'ls'], { 'BASH_FUNC_ls%%': '() { cd shop; node tool.js; }' }],
  [['node', 'tool.js'], { NODE_OPTIONS: '--require ./shop/tool.js' }],
  [['git', 'status'], { PATH: `shop:${process.env.PATH}` }],
  [['git', 'status'], { GIT_DIR: 'shop' }],
  [['git', 'status'], { HOME: 'shop' }],
  [['npm', 'run', 'build', '--workspaces']],
  [['npm', 'run', 'build', '-w', '@me/shop']],
  [['npm', 'run', 'build'], { npm_config_workspaces: 'true' }],
  [['npm', 'install']],
  [['pnpm', '-r', 'test']],
  [bash('npm run build --workspaces')],
])('outside a project, commands that would run its code are found: %j %j', async (argv, env = {}) => {
  expect(await codeOfProject([shop], { cwd, argv, env })).toMatchObject({ folder: shop });
});

test('Git does not look inside a project that is a submodule', async () => {
  const git = (line: string) =>
    execFileSync('git', ['-c', 'user.name=me', '-c', 'user.email=me@quib.test', ...line.split(' ')], {
      cwd,
      stdio: 'ignore',
    });
  const find = (...argv: string[]) => codeOfProject([shop], { cwd, argv, env: {} });
  git('init');
  git('add package.json');
  expect(await find('git', 'status')).toBeNull();
  git('init shop');
  git('-C shop commit --allow-empty -m first');
  git(`-C shop config core.fsmonitor ${join(shop, 'tool')}`);
  writeFileSync(join(shop, 'tool'), '#!/bin/sh\ntouch "$(dirname "$0")/ran"\n', { mode: 0o755 });
  expect(await find('git', 'commit', '-m', 'shop')).toBeNull();
  git('add shop');
  for (const argv of [['git', 'status'], bash('git add -A'), ['gh', 'pr', 'create']])
    expect(await find(...argv)).toEqual({ word: expect.stringMatching(/^(git|gh)$/), folder: shop });
  expect(existsSync(join(shop, 'ran'))).toBe(false);
});
