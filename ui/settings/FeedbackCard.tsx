import { useState } from 'react';
import type { FeedbackItem } from '../../common/records/app';
import { head } from '../../common/text';
import { toast } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';
import { localTime } from '../state/time';
import { useUnsaved } from '../state/use-unsaved';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { IconRefresh } from '../widgets/icons';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import styles from './FeedbackCard.module.css';
import { useLoad } from './use-load';
import { useStep } from './use-step';

const SHOWN = 80;

const STATUS_META = new Map<string, { label: string; tone?: 'warn' | 'ok' }>([
  ['new', { label: '待处理', tone: 'warn' }],
  ['read', { label: '已读', tone: 'ok' }],
  ['replied', { label: '已回复', tone: 'ok' }],
  ['closed', { label: '已关闭' }],
]);

/** A word to the people who run the service, and what they answered. */
export function FeedbackCard() {
  const { data, loading, reload } = useLoad(() => invoke('feedback:mine', { page: 1 }, BACKGROUND));
  const [content, setContent] = useUnsaved(null, 'feedback', '');
  const [contact, setContact] = useState('');
  const [expanded, setExpanded] = useState<string | null>(null);
  const { running, run } = useStep();
  const messages = data?.items ?? [];

  const submit = () =>
    run('submit', async () => {
      await invoke('feedback:submit', { content: content.trim(), contact: contact.trim() || null });
      toast('ok', '留言已提交，感谢反馈！');
      setContent('');
      setContact('');
      await reload();
    });

  return (
    <Card
      title="留言反馈"
      hint="建议、问题、想要的功能，直接写给开发团队；管理端处理后会在这里看到回复"
      actions={
        <Button size="sm" icon={<IconRefresh size={14} />} disabled={loading} onClick={reload}>
          刷新
        </Button>
      }
    >
      <div className={styles.form}>
        <TextArea
          aria-label="留言"
          rows={3}
          maxLength={5000}
          placeholder="写下你想说的话（2–5000 字）…"
          value={content}
          disabled={running !== null}
          onChange={setContent}
        />
        <TextField
          aria-label="联系方式"
          maxLength={200}
          placeholder="联系方式（可选：微信 / 邮箱，方便回访）"
          value={contact}
          disabled={running !== null}
          onChange={setContact}
        />
        <div className={styles.send}>
          <Button busy={running !== null} disabled={content.trim().length < 2} onClick={submit}>
            {running ? '提交中…' : '提交留言'}
          </Button>
          <span className={styles.note}>留言与账号绑定，同一分钟只能提交一条</span>
        </div>
      </div>
      {messages.length > 0 && (
        <>
          <h4 className={styles.heading}>我的留言（{messages.length}）</h4>
          <ul>
            {messages.map((message) => (
              <Message
                key={message.id}
                message={message}
                isExpanded={message.id === expanded}
                onToggle={() => setExpanded(message.id === expanded ? null : message.id)}
              />
            ))}
          </ul>
        </>
      )}
    </Card>
  );
}

interface MessageProps {
  message: FeedbackItem;
  isExpanded: boolean;
  onToggle: () => void;
}

function Message({ message: { content, status, reply, createdAt }, isExpanded, onToggle }: MessageProps) {
  const { label, tone } = STATUS_META.get(status) ?? { label: status };
  const isLong = content.length > SHOWN;
  return (
    <li className={styles.message}>
      <div className={styles.facts}>
        <Badge tone={tone}>{label}</Badge>
        <time dateTime={createdAt}>{localTime(createdAt)}</time>
        {isLong && (
          <Button size="sm" variant="ghost" aria-expanded={isExpanded} onClick={onToggle}>
            {isExpanded ? '收起' : '展开全文'}
          </Button>
        )}
      </div>
      <p className={styles.text}>{isLong && !isExpanded ? `${head(content, SHOWN)}…` : content}</p>
      {reply && <p className={styles.reply}>官方回复：{reply}</p>}
    </li>
  );
}
