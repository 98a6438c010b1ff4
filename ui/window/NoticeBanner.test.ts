// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { topAnnouncement } from './NoticeBanner';

const notice = (id: string, level: string) => ({ id, level, title: id, content: '' });
const items = [notice('odd', 'promo'), notice('i', 'info'), notice('w1', 'warning'), notice('w2', 'warning')];

test.each([
  [[], 'w1'],
  [['w1'], 'w2'],
  [['w1', 'w2'], 'i'],
  [['w1', 'w2', 'i', 'odd'], undefined],
])('with %j closed, %s shows', (closed, id) => expect(topAnnouncement(items, closed)?.id).toBe(id));
