import { isRecord } from '../../common/values';
import { Badge } from '../widgets/Badge';
import { Disclosure } from '../widgets/Disclosure';
import { IconSparkles } from '../widgets/icons';
import { MarkdownView } from '../widgets/MarkdownView';
import styles from './StyleResultView.module.css';

const DEFAULT_PINNED: readonly string[] = ['调用提示词', '句式种子库', '必须避免'];
/** So deep the tree stands open at first. */
const OPEN_DEPTH = 2;

interface JsonLeafProps {
  k: string;
  v: unknown;
}

const JsonLeaf = ({ k, v }: JsonLeafProps) => (
  <p className={styles.leaf}>
    <b>{k}</b> {String(v)}
  </p>
);

interface JsonNodeProps extends JsonLeafProps {
  depth: number;
}

/** One value of a study's result: a branch that opens and closes, or a line. */
function JsonNode({ k, v, depth }: JsonNodeProps) {
  if (typeof v !== 'object' || v === null) return <JsonLeaf k={k} v={v} />;
  const children = Array.isArray(v)
    ? v.map((item, index) => [`#${index + 1}`, item] as const)
    : Object.entries(v);
  const summary = (
    <>
      <b>{k}</b> {Array.isArray(v) && <Badge>{v.length}</Badge>}
    </>
  );
  return (
    <Disclosure summary={summary} open={depth < OPEN_DEPTH}>
      {children.map(([key, value]) => (
        <JsonNode key={key} k={key} v={value} depth={depth + 1} />
      ))}
    </Disclosure>
  );
}

interface StyleResultViewProps {
  /** The result as it could be parsed. */
  parsed: unknown;
  /** The text that it came from. */
  raw: string;
  /** The keys that stand first. */
  pinnedKeys?: readonly string[];
}

/** The result of a study, with what writing needs most at its top. */
export function StyleResultView({ parsed, raw, pinnedKeys = DEFAULT_PINNED }: StyleResultViewProps) {
  if (!isRecord(parsed)) return <MarkdownView source={raw} />;
  const pinned = pinnedKeys.filter((key) => Object.hasOwn(parsed, key));
  const node = (key: string) => <JsonNode key={key} k={key} v={parsed[key]} depth={0} />;
  return (
    <div className={styles.result}>
      {pinned.length > 0 && (
        <section className={styles.pinned}>
          <h3>
            <IconSparkles size={14} /> 写作时最常用的三项
          </h3>
          {pinned.map(node)}
        </section>
      )}
      {Object.keys(parsed)
        .filter((key) => !pinned.includes(key))
        .map(node)}
    </div>
  );
}
