import { useState } from 'react';
import { Button } from '../widgets/Button';
import styles from './CategoryOverview.module.css';
import { ALL_CATS, catLabel } from './categories';
import type { Center } from './center';
import { bytesOf, type CategoryTile, categoryTiles } from './center-view';
import { sizeText } from './sizes';
import { type Rect, textOn, treemap } from './treemap';
import { useCenter } from './use-center';

const WIDTH = 1000;
const HEIGHT = 240;

/** How much of a base each category takes, as areas. */
export function CategoryOverview({ center }: { center: Center }) {
  const { rows, filter, mode } = useCenter(center, 'rows', 'filter', 'mode');
  const [wanted, setWanted] = useState(false);
  // Writing needs the room.
  const open = wanted && mode === 'read';
  if (rows.length === 0) return null;
  const tiles = categoryTiles(rows);
  const unused = ALL_CATS.filter((key) => tiles.every((tile) => tile.key !== key)).map(catLabel);
  return (
    <section className={styles.overview} aria-labelledby="knowledge-overview">
      <div className={styles.head}>
        <h2 id="knowledge-overview">结构总览</h2>
        <p>面积 = 字节数，点一块只看该类</p>
        {filter !== null && (
          <Button size="sm" variant="ghost" disabled={mode !== 'read'} onClick={() => center.setFilter(null)}>
            筛选：{catLabel(filter)} ✕
          </Button>
        )}
        <Button
          size="sm"
          variant="ghost"
          aria-expanded={open}
          disabled={mode !== 'read'}
          onClick={() => setWanted(!wanted)}
        >
          {open ? '收起' : '展开'}
        </Button>
      </div>
      {open && (
        <>
          <div className={styles.map}>
            {treemap(tiles, WIDTH, HEIGHT).map((tile) => (
              <Tile
                key={tile.key}
                tile={tile}
                pressed={tile.key === filter}
                onClick={() => center.setFilter(tile.key === filter ? null : tile.key)}
              />
            ))}
          </div>
          <p className={styles.total}>
            共 {rows.length} 条 · {sizeText(bytesOf(rows))} · {tiles.length} 类在用
            {unused.length > 0 && ` · 未使用：${unused.join(' / ')}`}
          </p>
        </>
      )}
    </section>
  );
}

interface TileProps {
  tile: CategoryTile & Rect;
  pressed: boolean;
  onClick: () => void;
}

function Tile({ tile, pressed, onClick }: TileProps) {
  const { key, value, count, color, x, y, w, h } = tile;
  const label = catLabel(key);
  const amount = `${count} 条 · ${sizeText(Math.round(value))}`;
  const part = (length: number, of: number) => `${(length / of) * 100}%`;
  return (
    <button
      type="button"
      className={styles.tile}
      aria-pressed={pressed}
      aria-label={`${label}：${amount}`}
      title={`${label}：${amount}`}
      style={{
        left: part(x, WIDTH),
        top: part(y, HEIGHT),
        width: part(w, WIDTH),
        height: part(h, HEIGHT),
        background: color,
        color: textOn(color),
      }}
      onClick={onClick}
    >
      <b>{label}</b>
      {w > 130 && h > 58 && <span>{amount}</span>}
    </button>
  );
}
