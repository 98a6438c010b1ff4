import { NetChip, NetNotice, OfflineBanner, StallNotice } from '../widgets/AgentNotices';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { IconFileText } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { Progress } from '../widgets/Progress';
import { Spinner } from '../widgets/Spinner';
import { Waiting } from '../widgets/Waiting';
import { Sample, Section } from './Sample';

const NOW = 200_000;
const NET = { phase: 'retry', attempt: 2, maxRetries: 5, delayMs: 8000, statusCode: 429, at: NOW } as const;

export const States = () => (
  <Section title="状态">
    <Sample title="EmptyState：空">
      <EmptyState
        icon={<IconFileText size={22} />}
        title="这本书还没有正文"
        action={<Button variant="primary">写第一章</Button>}
      >
        从第一章开始写，或者导入已有的稿子。
      </EmptyState>
    </Sample>
    <Sample title="EmptyState：加载">
      <EmptyState kind="loading" title="正在读取章节…" />
    </Sample>
    <Sample title="EmptyState：失败">
      <EmptyState kind="failed" title="没能读取这个文件夹" action={<Button>重试</Button>}>
        文件夹可能被移走了。检查它还在不在，或者重新绑定。
      </EmptyState>
    </Sample>
    <Sample title="EmptyState：离线">
      <EmptyState kind="offline" title="现在连不上服务" action={<Button>再试一次</Button>}>
        写作不受影响，稿子都在这台电脑上；联网后自动继续。
      </EmptyState>
    </Sample>
    <Sample title="Progress、Spinner" stack>
      <Progress label="导入" value={0.42} />
      <Progress label="扫描" />
      <span>
        <Spinner /> 正在结算第 12 章
      </span>
    </Sample>
    <Sample title="Note、Waiting" wide stack>
      <Note tone="plain">方法卡用了 3 张，篇幅还够。</Note>
      <Note action={<Button size="sm">补下一段规划</Button>}>规划只到第 12 章</Note>
      <Note tone="danger">没能读取这一章，请刷新后再结算。</Note>
      <Note tone="ok">上一批已写回</Note>
      <Waiting actions={<Button size="sm">立即检查</Button>}>等云端助手写好第 12 章的结算结果。</Waiting>
    </Sample>
    <Sample title="NetChip、NetNotice、StallNotice、OfflineBanner" wide stack>
      <div>
        <NetChip net={{ ...NET, since: NOW }} now={NOW} />
      </div>
      <NetNotice net={{ ...NET, since: NOW }} now={NOW} />
      <NetNotice net={{ ...NET, since: 0 }} now={NOW} onStop={() => {}} />
      <StallNotice idleMs={52_000} onStop={() => {}} />
      <StallNotice idleMs={190_000} tool="Bash" />
      <OfflineBanner />
    </Sample>
  </Section>
);
