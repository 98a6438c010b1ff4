import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Chip, ChipGroup } from '../widgets/Chip';
import styles from './CloudStorageChoice.module.css';
import { type CloudStorageState, policyText } from './cloud-choice';

interface CloudStorageChoiceProps {
  choice: CloudStorageState;
  disabled?: boolean;
}

export function CloudStorageChoice({ choice, disabled = false }: CloudStorageChoiceProps) {
  const { storageMode, setStorageMode, policy, error } = choice;
  return (
    <div className={styles.choice}>
      <ChipGroup label="存放位置">
        <Chip pressed={storageMode === 'local'} disabled={disabled} onClick={() => setStorageMode('local')}>
          本机文件夹
        </Chip>
        <Chip
          pressed={storageMode === 'cloud'}
          disabled={disabled || !policy?.createEnabled}
          onClick={() => setStorageMode('cloud')}
        >
          云空间{policy && !policy.createEnabled && '（暂未开放新建）'}
        </Chip>
      </ChipGroup>
      {error && (
        <p className={styles.error} role="alert">
          {error}
          <Button size="sm" onClick={choice.reload}>
            重试
          </Button>
        </p>
      )}
      {storageMode === 'cloud' && policy && (
        <div className={styles.terms}>
          <p>{policyText(policy)}</p>
          <p>
            正文将加密存储在栖墨服务器上，打开和保存不需要托管电脑；读正文计入每日流量，导出不计流量。存放位置创建后不能更改。
          </p>
          <Checkbox checked={choice.consent} disabled={disabled} onChange={choice.setConsent}>
            我已阅读并同意上述云空间说明（{policy.consentVersion}）。
          </Checkbox>
        </div>
      )}
    </div>
  );
}
