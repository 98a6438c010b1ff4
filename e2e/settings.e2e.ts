import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startScriptedModel } from '../runtime/testing/scripted-model';
import { takePhone } from './book';
import { ask } from './bridge';
import { createWorld, picture, signIn, type World } from './world';

const KEY = 'sk-the-writers-own-secret';
let world: World;
let page: Page;

beforeAll(async () => {
  world = await createWorld();
  page = await world.app.window('main');
  await signIn(page);
  await openSettings();
});
afterAll(() => world?.end());

/** A page that is zoomed lies elsewhere than the driver's mouse believes. */
const press = (name: string | RegExp, role: 'button' | 'radio' = 'button') =>
  page.getByRole(role, { name, exact: true }).dispatchEvent('click');

async function openSettings() {
  const pages = page.getByRole('navigation', { name: '页面' });
  const entry = pages.getByRole('button', { name: '设置', exact: true });
  if ((await entry.count()) === 0) await press('更多');
  await entry.dispatchEvent('click');
  await page.getByRole('heading', { name: '偏好设置' }).waitFor();
}

const showSection = (name: string) =>
  page.getByRole('navigation', { name: '设置分类' }).getByRole('button', { name }).click();

const theme = () => page.evaluate(() => document.documentElement.dataset.theme);
const width = () => page.evaluate(() => innerWidth);

test('theme and zoom are tried, saved, and there again after a restart', async () => {
  const before = await width();
  await page.getByRole('button', { name: '护眼豆沙绿' }).click();
  await page.getByRole('radio', { name: '特大（125%）' }).click();
  await expect.poll(width).toBe(Math.round(before / 1.25));
  expect(await theme()).toBe('light');

  // A page that is closed takes what was only tried with it.
  await press('关闭标签页：设置');
  await expect.poll(width).toBe(before);

  await openSettings();
  await page.getByRole('button', { name: '羊皮纸暖黄' }).click();
  await page.getByRole('radio', { name: '大（110%）', exact: true }).click();
  await press('保存设置');
  await page.getByText('设置已保存').waitFor();
  expect(await theme()).toBe('sepia');
  await world.restart();
  page = await world.app.window('main');
  await expect.poll(theme).toBe('sepia');
  await expect.poll(width).toBe(Math.round(before / 1.1));

  await openSettings();
  await press('跟随系统');
  await press('标准（100%）', 'radio');
  await press('保存设置');
  await expect.poll(width).toBe(before);
  await picture(page, 'settings-general');
});

test("an assistant of the writer's own is connected, tried and made the default", async () => {
  const model = await startScriptedModel([{ text: '在的' }]);
  try {
    await showSection('云端助手');
    await page.getByText('系统维护').first().waitFor();
    await picture(page, 'settings-agent');
    await page.getByRole('button', { name: '连接自有助手' }).click();
    const editor = page.getByRole('dialog', { name: '连接自有助手' });
    await editor.getByLabel('连接名称').fill('山居');
    await editor.getByLabel('Base URL').fill(model.baseUrl);
    await editor.getByLabel('API Key').fill(KEY);
    await editor.getByLabel('助手 ID').fill('lab/writer');
    await editor.getByRole('button', { name: '测试连接' }).click();
    await picture(page, 'settings-provider');
    await editor.getByRole('button', { name: '测试（计费）' }).click();
    await page.getByText(/连接正常（.* 秒）：在的$/).waitFor();
    expect(model.requests.at(-1)!.headers.authorization).toBe(`Bearer ${KEY}`);

    await editor.getByRole('button', { name: '配置', exact: true }).click();
    const config = page.getByRole('dialog', { name: '编辑助手配置' });
    await config.getByRole('switch', { name: '智能配置' }).click();
    await config.getByRole('button', { name: '保存' }).click();
    await config.getByText('上下文窗口必须为正整数').waitFor();
    await picture(page, 'settings-model');
    await config.getByRole('button', { name: '取消' }).click();
    await editor.getByRole('button', { name: '保存' }).click();
    await editor.waitFor({ state: 'detached' });

    await page.getByTitle('点这里选择默认助手').click();
    await page.getByRole('dialog', { name: '选择默认助手' }).getByText('lab/writer').click();
    await page.getByRole('button', { name: /已选 山居 · lab\/writer/ }).waitFor();
    const { defaultModel, providers } = await ask(page, 'local-agent:providers');
    const own = providers.find(({ name }) => name === '山居')!;
    expect(defaultModel).toEqual({ providerId: own.id, modelId: 'lab/writer' });

    await page.getByRole('button', { name: '测试 lab/writer' }).click();
    await page.getByRole('button', { name: '测试（计费）' }).click();
    await page.getByText(/「lab\/writer」连接正常/).waitFor();

    const card = page.getByRole('listitem').filter({ hasText: '山居' });
    await card.getByRole('button', { name: '编辑' }).click();
    await page.getByPlaceholder('已保存（留空不修改）').waitFor();
    expect(await page.content()).not.toContain(KEY);
    await page.keyboard.press('Escape');
  } finally {
    await model.close();
  }
});

test('a stage of the work is given to that assistant', async () => {
  await page.getByRole('button', { name: '素材工坊', exact: true }).click();
  await page.getByRole('button', { name: /^助手分工/ }).click();
  const drawer = page.getByRole('dialog', { name: '助手分工' });
  await drawer.getByRole('radio', { name: '全局默认' }).click();
  await drawer.getByRole('button', { name: /^审稿 用的助手/ }).click();
  await page.getByRole('option', { name: '山居 · lab/writer' }).click();
  await picture(page, 'model-routes');
  await drawer.getByRole('button', { name: '保存' }).click();
  await drawer.waitFor({ state: 'detached' });
  await page.getByText(/^助手分工已保存/).waitFor();
  const routes = await page.evaluate(() => localStorage.getItem('nimbra.modelRoutes'));
  expect(JSON.parse(routes!)).toMatchObject({ audit: { modelId: 'lab/writer' } });
  await openSettings();
});

test('a device that is removed is signed out', async () => {
  const phone = await takePhone(world);
  await showSection('设备管理');
  await picture(page, 'settings-devices');
  await page.getByRole('button', { name: '移除' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: '移除' }).click();
  await page.getByText('已移除「手机」').waitFor();
  expect(await phone('GET', '/api/v1/workspaces')).toMatchObject({ status: 401 });
  await expect.poll(() => page.getByRole('button', { name: '移除', exact: true }).count()).toBe(0);
});

test('a message reaches the service, and the usage of today can be read', async () => {
  await showSection('安全与关于');
  await page.getByRole('button', { name: '检查更新' }).click();
  await page.getByText('当前已是最新版本').waitFor();
  await page.getByPlaceholder(/写下你想说的话/).fill('  希望有竖排。 ');
  await page.getByRole('button', { name: '提交留言' }).click();
  await page.getByText('我的留言（1）').waitFor();
  await picture(page, 'settings-security');
  await showSection('数据与用量');
  await page.getByText('实际传输').waitFor();
  await picture(page, 'settings-usage');
});
