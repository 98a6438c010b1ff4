import { Button } from '../widgets/Button';
import { Spinner } from '../widgets/Spinner';
import styles from './RoundStatus.module.css';
import { appRoundDeps, cancelRound } from './round';

interface RoundStatusProps {
  ws: string;
  text: string;
  canStop: boolean;
}

/** The assistant is at work: what it does, and the way to stop it. */
export const RoundStatus = ({ ws, text, canStop }: RoundStatusProps) => (
  <>
    <p className={styles.status} role="status">
      <Spinner />
      {text}
    </p>
    {canStop && <Button onClick={() => void cancelRound(appRoundDeps(), ws)}>不等了</Button>}
  </>
);
