/*
 * Shows a set of questions that the model put to the user, and sends back the answers or a skip.
 * The card keeps a draft of the answers by question id; `Choices` edits one entry of it at a time
 * through `onAnswer`. `resolve` hands the draft to the desktop bridge and passes the resulting
 * task to `onResolved`. Once the request is no longer pending, the card is read-only and shows the
 * answers stored in the request instead of the draft.
 */
import { CheckIcon, QuestionIcon, XIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { Task, UserInputQuestion, UserInputRequest } from '../../../contracts/task.ts';
import { classNames, IconButton, type ShowToast, Spinner, TextButton, useRequests } from '../../kit/kit.ts';

const statusWords: Record<UserInputRequest['status'], string> = {
  pending: '等待回答',
  submitted: '已回答',
  dismissed: '已跳过',
  expired: '已失效',
};

interface UserInputCardProps {
  request: UserInputRequest;
  onResolved: (task: Task) => void;
  onToast: ShowToast;
}

export function UserInputCard({ request, onResolved, onToast }: UserInputCardProps) {
  const { questions, status } = request;
  // The request's answers seed the draft on the first render only. Later changes to
  // `request.answers` don't reach it, which is why the settled view reads the request directly.
  const [answers, setAnswers] = useState(request.answers ?? {});
  const { isBusy, send } = useRequests(onToast);
  const isPending = status === 'pending';
  // An answer of nothing but spaces counts as missing: for questions a and b, the draft { a: 'x',
  // b: '  ' } gives 1. Submitting needs 0, while skipping is possible at any count.
  const unanswered = questions.filter(({ id }) => !answers[id]?.trim()).length;

  // Serves both footer buttons. If the bridge call rejects, neither `onResolved` nor the closing
  // toast is reached, so the card stays pending with its draft intact.
  const resolve = (dismissed: boolean) =>
    send('回答提交失败', async () => {
      // Without the desktop bridge nothing is sent, and the request stays pending.
      if (!window.quillfen) return onToast('桌面版支持结构化问题恢复', 'failure');
      // The draft goes along even with a skip, so `dismissed` is what tells the two outcomes
      // apart. Answers are sent as typed; trimming serves the count alone.
      onResolved(await window.quillfen.resolveUserInput({ requestId: request.id, answers, dismissed }));
      onToast(dismissed ? '已跳过问题，模型将基于现有证据继续' : '回答已提交，正在恢复同一模型轮次');
    });

  return (
    <section className="question" data-status={status} aria-label={request.title}>
      <header className="marked">
        <QuestionIcon />
        <p>
          <strong>{request.title}</strong>
          <span className="hint">
            {isPending ? '你的选择会改变后续计划；全部回答后将恢复当前轮次' : `问题卡${statusWords[status]}`}
          </span>
        </p>
        <span className={classNames('sign', isPending && 'info')}>{statusWords[status]}</span>
      </header>
      {questions.map((question, index) => (
        <fieldset key={question.id}>
          <legend>
            <strong>{question.header}</strong>
            {question.question}
            <span className="aside">{`${index + 1}/${questions.length}`}</span>
          </legend>
          {isPending ? (
            <Choices
              question={question}
              answer={answers[question.id] ?? ''}
              onAnswer={(answer) => setAnswers({ ...answers, [question.id]: answer })}
            />
          ) : (
            <p className="given-answer marked">
              <CheckIcon />
              <b>{request.answers?.[question.id] || '未作答'}</b>
              <span className="hint">{status === 'submitted' ? '已用于恢复本轮计划' : '模型未使用新的用户答案'}</span>
            </p>
          )}
        </fieldset>
      ))}
      {isPending && (
        <footer>
          {unanswered > 0 && <span className="hint">{`还有 ${unanswered} 个问题未回答。`}</span>}
          <TextButton className="quiet" disabled={isBusy} onClick={() => resolve(true)}>
            暂时跳过
          </TextButton>
          <TextButton className="primary" disabled={isBusy || unanswered > 0} onClick={() => resolve(false)}>
            {isBusy && <Spinner />}
            提交并继续
          </TextButton>
        </footer>
      )}
    </section>
  );
}

interface ChoicesProps {
  question: UserInputQuestion;
  answer: string;
  onAnswer: (answer: string) => void;
}

/**
 * The answer's text belongs to the parent; only the fact that it is being typed freely is kept
 * here, since the text alone can't show that.
 */
function Choices({ question, answer, onAnswer }: ChoicesProps) {
  const [isCustom, setCustom] = useState(false);
  // Both values have to change together. Picking an option leaves the custom mode, while opening
  // the custom field or clearing it passes '', which makes the question unanswered again and
  // blocks submitting.
  const choose = (text: string, custom = false) => {
    setCustom(custom);
    onAnswer(text);
  };
  return (
    <>
      {question.options.map(({ label, description }, index) => {
        // Without the `isCustom` check, typing a text equal to an option's label would mark that
        // option as chosen beside the custom field.
        const isChosen = !isCustom && answer === label;
        return (
          <button key={index} type="button" className="choice" aria-pressed={isChosen} onClick={() => choose(label)}>
            {isChosen ? <CheckIcon weight="bold" /> : <i />}
            <b>
              {label} {index === 0 && <small className="good">推荐</small>}
            </b>
            <span className="hint">{description}</span>
          </button>
        );
      })}
      {question.allowCustom && !isCustom && (
        <button type="button" className="choice" aria-pressed={false} onClick={() => choose('', true)}>
          <i />
          <b>自定义</b>
          <span className="hint">用自己的表述补充边界或偏好</span>
        </button>
      )}
      {isCustom && (
        <div className="choice" aria-pressed>
          <CheckIcon weight="bold" />
          <span className="custom-answer">
            <input
              className="input"
              value={answer}
              placeholder="输入你的具体要求…"
              aria-label="自定义回答"
              autoFocus
              onChange={(event) => onAnswer(event.target.value)}
            />
            <IconButton label="清除" onClick={() => choose('')}>
              <XIcon />
            </IconButton>
          </span>
        </div>
      )}
    </>
  );
}
