import { afterEach, beforeEach, expect, test } from 'vitest';
import { createWorld, picture, signIn, type World, WRITER } from './world';

let world: World;
beforeEach(async () => {
  world = await createWorld();
});
afterEach(() => world.end());

test('a wrong password is refused, the right one opens the books, and signing out closes them', async () => {
  const page = await world.app.window('main');
  await picture(page, 'sign-in');
  await signIn(page, { ...WRITER, password: '不是这个' });
  await page.getByText('账号或密码不正确').waitFor();
  await picture(page, 'sign-in-refused');

  await signIn(page);
  await page.getByRole('navigation').first().waitFor();
  await picture(page, 'main-window');

  await world.restart();
  const again = await world.app.window('main');
  await again.getByRole('navigation').first().waitFor();

  await again.getByRole('button', { name: /子瞻/ }).click();
  await again.getByText('退出登录').click();
  await again.getByRole('button', { name: '登录', exact: true }).waitFor();
  expect(await again.getByRole('navigation').count()).toBe(0);
});
