import type { SkippedEntry } from '../../common/records/sync';
import { fmtBytes } from '../state/amounts';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { EmptyState } from '../widgets/EmptyState';
import { IconCheckCircle } from '../widgets/icons';
import styles from './SkippedFiles.module.css';
import { skipGroups } from './sync-center';

interface SkippedFilesProps {
  skipped: readonly SkippedEntry[];
  onIgnore: (path: string) => void;
}

/** The files that other devices don't see, and why. */
export function SkippedFiles({ skipped, onIgnore }: SkippedFilesProps) {
  if (skipped.length === 0) {
    return (
      <EmptyState icon={<IconCheckCircle size={22} />} title="目录已完整上报">
        本机文件夹里的内容都已出现在其他设备的目录中，没有被排除或跳过的项。
      </EmptyState>
    );
  }
  return (
    <Card title="未进索引的文件" hint="这些文件仍在本机，只是其他设备的目录里看不到">
      {skipGroups(skipped).map(({ reason, label, hint, files }) => (
        <section key={reason} aria-label={label}>
          <p className={styles.reason}>
            <Badge tone="warn" title={hint}>
              {label}
            </Badge>
            {[`共 ${files.length} 个`, hint].filter(Boolean).join(' · ')}
          </p>
          <ul>
            {files.map(({ path, size }) => (
              <li key={path} className={styles.file}>
                <span className={styles.path} title={path}>
                  {path}
                </span>
                <span className={styles.size}>{fmtBytes(size)}</span>
                <Button size="sm" variant="ghost" onClick={() => onIgnore(path)}>
                  不再提示
                </Button>
              </li>
            ))}
          </ul>
        </section>
      ))}
    </Card>
  );
}
